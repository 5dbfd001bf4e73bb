#include "camlib/include/izentrix.h"

#include <gmock/gmock.h>

#include <cstring>

namespace {

template <class F>
size_t position(F function) {  // A pointer to a virtual function holds the function's offset in the vtable, plus 1.
  size_t offset;
  memcpy(&offset, &function, sizeof offset);
  return (offset - 1) / sizeof(void*);
}

// Programs that were built earlier call the functions of IZentrix by their position, so none may move.
TEST(IZentrix, FunctionsStayAtTheirPositions) {
  EXPECT_EQ(position(&IZentrix::put_Size), 3u);
  EXPECT_EQ(position(&IZentrix::get_ExpoTime), 33u);
  EXPECT_EQ(position(&IZentrix::get_ResolutionNumber), 59u);
  EXPECT_EQ(position(&IZentrix::put_Roi), 80u);
  EXPECT_EQ(position(&IZentrix::Start), 104u);
  EXPECT_EQ(position(&IZentrix::PullImageWithRowPitch), 111u);
  EXPECT_EQ(position(&IZentrix::put_ProcessMode), 121u);
  EXPECT_EQ(position(&IZentrix::RunOclFrame), 143u);
  EXPECT_EQ(position(&IZentrixStillImage::get_StillResolution), 8u);
  EXPECT_EQ(position(&IZentrixPgt::ReplaceAll), 9u);
  EXPECT_EQ(position(&IZentrixVersion::get_Revision), 7u);
}

}  // namespace
