// The names of all commands, docks and panes of the status bar. No other file has their numbers.
#pragma once

enum class Cmd {
  None = 0,

  // File
  Open = 32001,
  OpenUrl = 32002,
  OpenBroadcast = 32003,
  Close = 32004,
  CloseAll = 32005,
  Save = 32006,
  SaveAs = 32007,
  QuickSave = 32008,
  BatchSave = 32009,
  ExportToImage = 32010,
  ExportToExcel = 31109,
  ExportAllToExcel = 31469,
  MosaicPage = 32011,
  Print = 32012,
  Exit = 32013,

  // Edit
  Undo = 32020,
  Redo = 32021,
  Cut = 57635,
  Copy = 57634,
  Paste = 57637,
  Delete = 57632,
  SelectAll = 30778,
  Track = 30775,
  ImageSelect = 32022,

  // View
  ZoomIn = 32030,
  ZoomOut = 32031,
  ActualSize = 32032,
  Fit = 32033,
  FullScreen = 30236,
  PreviousFrame = 31448,
  NextFrame = 31446,
  AimCrosshairs = 31441,
  AimCircle = 31447,
  AimCircleWithHole = 31450,
  AimCenter = 31458,
  Browser = 32034,
  Gallery = 32035,
  FirstDock = 32040,  // + Dock: shows or hides it
  ToolBars = 32036,
  StatusBar = 32037,

  // Capture
  CaptureImage = 30835,
  AutoCapture = 30844,  // time-lapse in microscope mode
  Record = 30823,
  BatchRecord = 31452,
  Pause = 31246,
  Broadcast = 30201,
  VideoOverlay = 32080,
  VideoWatermark = 30985,
  WatermarkMoveTo = 31051,
  WatermarkMoveToZero = 31052,
  WatermarkRotateTo = 31049,
  WatermarkRotateToZero = 31050,
  SourceProperties = 30801,  // this and the next: a video device's own dialogs
  SourceFormat = 30802,
  ViewProperties = 31055,
  GrayCalibration = 31399,
  St4Test = 31402,

  // Image
  BrightnessContrast = 30889,
  AdjustColor = 30890,
  Gamma = 30892,
  AdjustHms = 30891,
  Curve = 30884,
  AutoLevel = 30885,
  AutoContrast = 30886,
  GrayScale = 30883,
  Decolorize = 31021,
  ColorQuantize = 30882,
  FilterColor = 30893,
  ExtractColor = 30894,
  Invert = 30895,
  Rotate90 = 30896,
  Rotate180 = 30897,
  Rotate270 = 30898,
  RotateArbitrary = 30899,
  FlipHorizontal = 30900,
  FlipVertical = 30901,
  Scale = 30903,
  Crop = 30902,
  Resolution = 30866,

  // Process
  Stitch = 30244,
  Edf = 31078,
  Hdr = 30261,
  ImageStacking = 30253,
  ColorComposite = 31409,
  Filter = 30905,
  NonLocalMeans = 30263,
  BilateralFilter = 30264,
  WienerFilter = 31444,
  EdgePreservingSmooth = 30781,
  UnsharpMask = 31403,
  LaplacianSharpen = 31401,
  DetailEnhance = 30782,
  HistogramEqualization = 31400,
  LocalColorCorrection = 30955,
  Amsr = 31445,
  Deinterlace = 31449,
  Range = 30906,
  Binary = 30908,
  PseudoColor = 30910,
  CountWatershed = 30256,
  CountOtsuDark = 30257,
  CountOtsuBright = 30258,
  CountRgbHistogram = 30255,
  CountHsvHistogram = 30254,
  CountColorCube = 30262,
  SplitObjects = 30260,
  CountResult = 30259,
  Histogram = 30954,
  SurfacePlot = 30915,
  Profile = 30916,

  // Layer
  NewLayer = 30505,
  RemoveLayer = 31105,
  CurrentLayer = 31106,
  ShowHideLayers = 31104,
  RenameLayer = 30503,
  ShapeToTop = 30950,
  ShapeUp = 30952,
  ShapeDown = 30953,
  ShapeToBottom = 30951,

  // Measurements
  ObjectSelect = 30864,
  Point = 30852,
  Angle3Points = 30851,
  Angle4Points = 30850,
  Line = 31017,
  VerticalLine = 31020,
  HorizontalLine = 31019,
  Line3Points = 31475,
  Parallel = 30925,
  TwoParallels = 30936,
  Vertical4Points = 30924,
  Vertical3Points = 30934,
  Rectangle = 30854,
  Ellipse = 30856,
  Polygon = 30857,
  CircleCenterRadius = 30928,
  Circle2Points = 30930,
  Circle3Points = 30931,
  TwoCirclesCenterRadius = 31434,
  TwoCircles3Points = 31433,
  Arc = 30932,
  Annulus = 30933,
  CurveMode1 = 31442,
  CurveMode2 = 31443,
  Arrow = 31474,
  Text = 30858,
  ScaleBar = 31439,

  // Options
  Preferences = 32090,
  CameraPaneSettings = 30242,  // in the camera pane's menu only
  Demosaicing = 32091,
  MeasurementOptions = 30862,
  AngleUnit = 30232,
  FirstUnit = 31162,  // + slot of the unit table
  CustomizeUnits = 31175,
  Calibrate = 31002,
  Magnification = 30881,
  AutoCorrection = 30904,
  EditDyeList = 31408,

  // Window and Help
  Cascade = 32100,
  TileHorizontally = 32101,
  TileVertically = 32102,
  FirstWindow = 32200,  // + place in the list of open windows
  About = 32110,

  // Boxes in the tool bars
  ZoomBox = 30980,
  UnitBox = 30229,
  MagnificationBox = 32120,
  TargetBox = 31456,
  ImageTypeBox = 31022,
};
constexpr int kDockCommands = 32, kWindowCommands = 100;  // lengths of the ranges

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
