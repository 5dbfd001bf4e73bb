// The names of all commands, docks and panes of the status bar. Nobody stores a command's number.
#pragma once
#include "app/base/units.h"

constexpr int kDockCommands = 32, kWindowCommands = 100, kFilterCommands = 16;  // lengths of the ranges

enum class Cmd {
  None,

  // File
  Open,
  OpenUrl,
  OpenBroadcast,
  Close,
  CloseAll,
  Save,
  SaveAs,
  QuickSave,
  BatchSave,
  ExportToImage,
  ExportToExcel,
  ExportAllToExcel,
  MosaicPage,
  Print,
  Exit,

  // Edit
  Undo,
  Redo,
  Cut,
  Copy,
  Paste,
  Delete,
  SelectAll,
  Track,
  ImageSelect,

  // View
  ZoomIn,
  ZoomOut,
  ActualSize,
  Fit,
  FullScreen,
  PreviousFrame,
  NextFrame,
  AimCrosshairs,
  AimCircle,
  AimCircleWithHole,
  AimCenter,
  Browser,
  Gallery,
  FirstDock,  // + Dock: shows or hides it
  LastDock = FirstDock + kDockCommands - 1,
  ToolBars,
  StatusBar,

  // Capture
  CaptureImage,
  AutoCapture,  // time-lapse in microscope mode
  Record,
  BatchRecord,
  Pause,
  Broadcast,
  VideoOverlay,
  VideoWatermark,
  WatermarkMoveTo,
  WatermarkMoveToZero,
  WatermarkRotateTo,
  WatermarkRotateToZero,
  SourceProperties,  // this and the next: a video device's own dialogs
  SourceFormat,
  ViewProperties,
  GrayCalibration,
  St4Test,

  // Image
  BrightnessContrast,
  AdjustColor,
  Gamma,
  AdjustHms,
  Curve,
  AutoLevel,
  AutoContrast,
  GrayScale,
  Decolorize,
  ColorQuantize,
  FilterColor,
  ExtractColor,
  Invert,
  Rotate90,
  Rotate180,
  Rotate270,
  RotateArbitrary,
  FlipHorizontal,
  FlipVertical,
  Scale,
  Crop,
  Resolution,

  // Process
  Stitch,
  Edf,
  Hdr,
  ImageStacking,
  ColorComposite,
  Filter,
  Denoise,  // + place in the menu of that name, like the next two; app/process/filters/module.cpp has the places
  Sharpen = Denoise + kFilterCommands,
  Enhance = Sharpen + kFilterCommands,
  Deinterlace = Enhance + kFilterCommands,
  Range,
  Binary,
  PseudoColor,
  CountWatershed,
  CountOtsuDark,
  CountOtsuBright,
  CountRgbHistogram,
  CountHsvHistogram,
  CountColorCube,
  SplitObjects,
  CountResult,
  Histogram,
  SurfacePlot,
  Profile,

  // Layer
  NewLayer,
  RemoveLayer,
  CurrentLayer,
  ShowHideLayers,
  RenameLayer,
  ShapeToTop,
  ShapeUp,
  ShapeDown,
  ShapeToBottom,

  // Measurements
  ObjectSelect,
  Point,
  Angle3Points,
  Angle4Points,
  Line,
  VerticalLine,
  HorizontalLine,
  Line3Points,
  Parallel,
  TwoParallels,
  Vertical4Points,
  Vertical3Points,
  Rectangle,
  Ellipse,
  Polygon,
  CircleCenterRadius,
  Circle2Points,
  Circle3Points,
  TwoCirclesCenterRadius,
  TwoCircles3Points,
  Arc,
  Annulus,
  CurveMode1,
  CurveMode2,
  Arrow,
  Text,
  ScaleBar,

  // Options
  Preferences,
  CameraPaneSettings,  // in the camera pane's menu only
  Demosaicing,
  MeasurementOptions,
  AngleUnit,
  FirstUnit,  // + slot of the unit table
  LastUnit = FirstUnit + kUnitSlots - 1,
  CustomizeUnits,
  Calibrate,
  Magnification,
  AutoClipping,
  EditDyeList,

  // Window and Help
  Cascade,
  TileHorizontally,
  TileVertically,
  FirstWindow,  // + place in the list of open windows
  LastWindow = FirstWindow + kWindowCommands - 1,
  About,

  // Boxes in the tool bars
  ZoomBox,
  UnitBox,
  MagnificationBox,
  TargetBox,
  ImageTypeBox,
};
// A command of a range.
constexpr Cmd operator+(Cmd first, int index) {
  return static_cast<Cmd>(static_cast<int>(first) + index);
}
constexpr int operator-(Cmd command, Cmd first) {
  return static_cast<int>(command) - static_cast<int>(first);
}

// The values stand in the stored arrangement of the main frame.
enum class Dock {
  MeasurementList = 10,
  Layers = 11,
  Properties = 12,
  Camera = 21,
  Folders = 22,
  Undo = 23,
  Histogram = 30
};

// A text for a pane that the active kind of window lacks goes nowhere.
enum class StatusPane {
  Source,
  Cursor,  // the pixel under it
  Colour,  // of that pixel
  Rate,
  Temperature,
  Position,  // in a video file; else the marker
  Magnification,
  Exposure,
  SerFrame,
  Size,
};
