// While a shape is being drawn, only its window gets input: a command or another window would leave it half done.
#pragma once
#include <QString>
#include <cstdint>

class QWidget;

namespace measure {

// awaits: what the user may do next, for the status bar.
void begin_tool_capture(QWidget* window, uint64_t shape, const QString& awaits);
void tool_forget_shape(uint64_t shape);  // it is complete or gone: when it was that one, input goes everywhere again
bool tool_holds_input();

}  // namespace measure
