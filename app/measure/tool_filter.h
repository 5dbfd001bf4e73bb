// While a shape is being drawn, only its window gets input: a command or another window would leave it half done.
#pragma once
#include <cstdint>

class QWidget;

namespace measure {

void begin_tool_capture(QWidget* window, uint64_t shape);
void tool_forget_shape(uint64_t shape);  // it is complete or gone: when it was that one, input goes everywhere again

}  // namespace measure
