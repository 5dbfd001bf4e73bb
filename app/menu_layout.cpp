#include "app/menu_layout.h"

namespace {

constexpr MenuRow popup(uint8_t depth, const char* text, uint8_t mode = MA, bool separator = false) {
  return {depth, 0, text, mode, separator};
}
constexpr MenuRow row(uint8_t depth, int number, uint8_t mode = MA) {
  return {depth, number, nullptr, mode, false};
}
constexpr MenuRow line(uint8_t depth, int number, uint8_t mode = MA) {
  return {depth, number, nullptr, mode, true};
}
constexpr MenuRow range(uint8_t depth, int first, int last, uint8_t mode = MA, bool separator = false) {
  return {depth, first, nullptr, mode, separator, last};
}

constexpr MenuRow kMenus[] = {
    popup(0, "&File"),
    row(1, 32001),      // Open
    row(1, 32002),      // Open URL
    row(1, 32003),      // Open Broadcast
    line(1, 32004),     // Close
    row(1, 32005),      // Close All
    row(1, 32006),      // Save
    row(1, 32007),      // Save As
    row(1, 32008, M),   // Quick Save
    row(1, 32009),      // Batch Save
    line(1, 32010, M),  // Export to Image
    row(1, 31109, M),   // Export to Excel
    row(1, 31469, M),   // Export All
    row(1, 32011, M),   // Mosaic Page
    line(1, 32012, M),  // Print
    line(1, 32013),     // Exit

    popup(0, "&Edit"),
    row(1, 32020),      // Undo
    row(1, 32021),      // Redo
    line(1, 57635, M),  // Cut
    row(1, 57634),      // Copy
    row(1, 57637),      // Paste
    row(1, 57632, M),   // Delete
    row(1, 30778, M),   // Select All
    line(1, 30775),     // Track
    row(1, 32022),      // Image Select

    popup(0, "&View"),
    row(1, 32030),      // Zoom In
    row(1, 32031),      // Zoom Out
    row(1, 32032),      // 100 %
    row(1, 32033),      // Fit
    row(1, 30236),      // Full Screen
    line(1, 31448, A),  // Previous Frame
    row(1, 31446, A),   // Next Frame
    line(1, 31441, A),  // Crosshairs
    row(1, 31447, A),   // Circle
    row(1, 31450, A),   // Circle with Hole
    row(1, 31458, A),   // Center
    line(1, 32034),     // Browser
    row(1, 32035),      // Gallery
    popup(1, "Pane&s", MA, true),
    range(2, kPaneCommands, kPaneCommands + 31),
    row(1, 32036),  // Tool Bars
    row(1, 32037),  // Status Bar

    popup(0, "&Capture"),
    row(1, 30835),     // Capture Image
    row(1, 30844),     // Time-lapse, Auto Capture
    row(1, 30823),     // Record
    row(1, 31452, A),  // Batch Record
    row(1, 31246),     // Start/Pause
    row(1, 30201),     // Broadcast
    line(1, 32080),    // Video Overlay
    row(1, 30985),     // Video Watermark
    popup(1, "Watermark P&osition"),
    row(2, 31051),   // Move to
    row(2, 31052),   // Move to zero
    row(2, 31049),   // Rotate To
    row(2, 31050),   // Rotate to zero
    line(1, 30801),  // the source's own dialogs
    row(1, 30802),
    row(1, 31055),     // View Properties
    row(1, 31402, A),  // ST4 Test

    popup(0, "&Image"),
    popup(1, "&Adjust"),
    row(2, 30889),      // Brightness/Contrast
    row(2, 30890),      // Color
    row(2, 30892),      // Gamma
    row(2, 30891),      // HMS
    row(2, 30884),      // Curve
    line(2, 30885, M),  // Auto Level
    row(2, 30886, M),   // Auto Contrast
    popup(1, "Co&lor"),
    row(2, 30883),  // Gray Scale
    row(2, 31021),  // Contrast Preserving Decolorization
    row(2, 30882),  // Color Quantize
    row(2, 30893),  // Filter Color
    row(2, 30894),  // Extract Color
    row(2, 30895),  // Invert
    popup(1, "Ro&tate", MA, true),
    row(2, 30896),     // 90
    row(2, 30897),     // 180
    row(2, 30898),     // 270
    row(2, 30899),     // Arbitrary
    row(1, 30900),     // Flip Horizontal
    row(1, 30901),     // Flip Vertical
    line(1, 30903),    // Scale
    row(1, 30902),     // Crop
    row(1, 30866, M),  // Resolution

    popup(0, "&Process"),
    popup(1, "Co&mbine"),
    row(2, 30244),     // Stitch
    row(2, 31078),     // EDF
    row(2, 30261),     // HDR
    row(2, 30253),     // Image Stacking
    row(2, 31409, M),  // Color Composite
    line(1, 30905),    // Filter
    popup(1, "&Denoise"),
    row(2, 30263),  // Non Local Means
    row(2, 30264),  // Bilateral Filter
    row(2, 31444),  // Adaptive Wiener Filter
    row(2, 30781),  // Edge Preserving Smooth
    popup(1, "Sharpe&n"),
    row(2, 31403),  // UnSharp Mask
    row(2, 31401),  // Laplacian Sharpen
    row(2, 30782),  // Detail Enhance
    popup(1, "&Enhance"),
    row(2, 31400),   // Histogram Equalization
    row(2, 30955),   // Local Color Correction
    row(2, 31445),   // AMSR
    row(1, 31449),   // Deinterlace
    line(1, 30906),  // Range
    row(1, 30908),   // Binary
    row(1, 30910),   // Pseudo Color
    popup(1, "Se&gmentation && Count", MA, true),
    row(2, 30256),   // Watershed
    row(2, 30257),   // OTSU Dark
    row(2, 30258),   // OTSU Bright
    row(2, 30255),   // RGB Histogram
    row(2, 30254),   // HSV Histogram
    row(2, 30262),   // Color Cube
    line(2, 30260),  // Split Objects
    row(2, 30259),   // Count Result
    line(1, 30954),  // Histogram
    row(1, 30915),   // Surface Plot
    row(1, 30916),   // Profile

    popup(0, "&Layer", M),
    row(1, 30505, M),   // New
    row(1, 31105, M),   // Remove
    row(1, 31106, M),   // Current
    row(1, 31104, M),   // Show/Hide
    row(1, 30503, M),   // Rename
    line(1, 30950, M),  // Top
    row(1, 30952, M),   // Move up
    row(1, 30953, M),   // Move down
    row(1, 30951, M),   // Bottom

    popup(0, "&Measurements", M),
    row(1, 30864, M),   // Object Select
    line(1, 30852, M),  // Point
    popup(1, "A&ngle", M),
    row(2, 30851, M),  // 3 Points
    row(2, 30850, M),  // 4 Points
    popup(1, "&Line", M),
    row(2, 31017, M),  // Arbitrary
    row(2, 31020, M),  // Vertical
    row(2, 31019, M),  // Horizontal
    row(1, 31475, M),  // Line (3 Points)
    row(1, 30925, M),  // Parallel
    row(1, 30936, M),  // Two Parallels
    popup(1, "&Vertical", M),
    row(2, 30924, M),  // Four Points
    row(2, 30934, M),  // Three Points
    row(1, 30854, M),  // Rectangle
    row(1, 30856, M),  // Ellipse
    row(1, 30857, M),  // Polygon
    popup(1, "&Circle", M),
    row(2, 30928, M),  // Center+Radius
    row(2, 30930, M),  // Two Points
    row(2, 30931, M),  // Three Points
    popup(1, "T&wo Circles", M),
    row(2, 31434, M),  // Center+Radius
    row(2, 31433, M),  // Three Points
    row(1, 30932, M),  // Arc
    row(1, 30933, M),  // Annulus
    popup(1, "Curv&e", M),
    row(2, 31442, M),   // Mode 1
    row(2, 31443, M),   // Mode 2
    row(1, 31474, M),   // Arrow
    row(1, 30858, M),   // Text
    line(1, 31439, M),  // Scale bar

    popup(0, "&Options"),
    row(1, 32090),      // Preferences
    row(1, 32091),      // Demosaicing
    line(1, 30862, M),  // Measurement
    row(1, 30232, M),   // Angle Unit
    popup(1, "&Unit", M),
    range(2, 31162, 31173, M),
    line(2, 31175, M),  // Customize
    row(1, 31002, M),   // Calibrate
    row(1, 30881, M),   // Magnification
    line(1, 30904, M),  // Auto Correction
    row(1, 31408, M),   // Edit Dye List

    popup(0, "&Window"),
    row(1, 32100),  // Cascade
    row(1, 32101),  // Tile Horizontally
    row(1, 32102),  // Tile Vertically
    range(1, kWindowCommands, kWindowCommandsLast, MA, true),

    popup(0, "&Help"),
    row(1, 32110),  // About
};

constexpr ToolRow kTools[] = {
    {0, 32001, MA, false}, {0, 32006, MA, false}, {0, 32008, M, false},   // Open, Save, Quick Save
    {0, 32020, MA, true},  {0, 32021, MA, false},                         // Undo, Redo
    {0, 30980, MA, true},  {0, 32033, MA, false}, {0, 32032, MA, false},  // zoom, Fit, 100 %
    {0, 30775, MA, true},  {0, 32022, MA, false},                         // Track, Image Select
    {0, 30835, MA, true},  {0, 30844, MA, false}, {0, 30823, MA, false}, {0, 31246, MA, false}, {0, 30229, M, true},
    {0, 32120, M, false},                         // unit, magnification
    {0, 31456, A, true},   {0, 31022, A, false},  // target, image type

    {1, 30864, M, false},  {1, 30852, M, true},   {1, 30851, M, false},  {1, 31017, M, false},  {1, 30854, M, false},
    {1, 30856, M, false},  {1, 30857, M, false},  {1, 30928, M, false},  {1, 30932, M, false},  {1, 31474, M, false},
    {1, 30858, M, false},  {1, 31439, M, false},  {1, 31002, M, true},

    {2, 31452, A, false},  {2, 31441, A, true},   {2, 31447, A, false},  {2, 31450, A, false},  {2, 31458, A, false},
    {2, 31448, A, true},   {2, 31446, A, false},
};

}  // namespace

std::span<const MenuRow> menu_layout() {
  return kMenus;
}
std::span<const ToolRow> tool_layout() {
  return kTools;
}
