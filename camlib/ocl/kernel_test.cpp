// Tests the OpenCL kernel alone, against the pipeline on the CPU, and in a camera's stream. The tests use a real OpenCL
// runtime, which needs no graphics processor.
#include <gmock/gmock.h>

#include <cstdlib>
#include <filesystem>
#include <numeric>
#include <random>

#include "camlib/core/testing_core.h"
#include "camlib/isp/isp_ocl.h"

// The compiler of the OpenCL runtime leaks memory, which isn't a fault of this program. So the leak sanitizer must not
// report it.
extern "C" const char* __lsan_default_suppressions() {
  return "leak:libpocl\nleak:libLLVM\nleak:libclang-cpp\n";
}

namespace {

constexpr ZentrixDevice kProcessor{ZENTRIX_VENDOR_ANY, ZENTRIX_DEVICE_CPU};

struct Kernel : testing::Test {
  static void SetUpTestSuite() {
    const auto cache = std::filesystem::read_symlink("/proc/self/exe").parent_path().replace_filename("kernels");
    setenv("POCL_CACHE_DIR", cache.c_str(), 0);
    if (ocl_api()) return;
    EXPECT_FALSE(ocl_load("no such runtime"));
    EXPECT_FALSE(ocl_load("libm.so.6"));
    EXPECT_FALSE(ocl_api());
  }
  void SetUp() override { ASSERT_EQ(Zentrix_InitOcl(), S_OK); }
};

struct Texture {
  Texture(int width, int height)
      : pitch(width * 4 + 64), bytes(size_t(pitch) * size_t(height)), record{width, height, pitch, bytes.data()} {}
  // Returns the texture's top left part, of width x height pixels, as the CPU stores pictures: bottom row first, and
  // blue first in each pixel.
  std::vector<uint8_t> picture(int width, int height) const {
    const size_t row = isp_row_bytes(IspFormat::Rgb24, width);
    std::vector<uint8_t> out(row * size_t(height));
    for (int y = 0; y < height; y++)
      for (int i = 0; i < width * 3; i++)
        out[row * size_t(y) + size_t(i)] = bytes[size_t((height - 1 - y) * pitch + i / 3 * 4 + 2 - i % 3)];
    return out;
  }
  const int pitch;
  std::vector<uint8_t> bytes;
  const ZentrixTexture record;
  const ZentrixSharedTexture shared{&kProcessor, &record};
};

// ---- Comparison with the pipeline on the CPU

constexpr int kWidth = 48, kHeight = 32;

struct Heard : IspClient {
  std::array<std::array<float, 256>, 4> bins{};
  std::vector<uint32_t> counts;
  int balances = 0;
  void on_histogram(const std::array<std::array<float, 256>, 4>& b) override { bins = b; }
  void on_raw_histogram(const uint32_t* c, unsigned depth) override { counts.assign(c, c + (3u << depth)); }
  void on_wb_gains(const std::array<int32_t, 3>&) override { balances++; }
};

struct Pipeline {
  Pipeline(int depth, int phase)
      : owner(isp_create(
            {.wide = depth > 8, .raw_depth = uint8_t(depth), .width = kWidth, .height = kHeight, .temp_tint = false},
            &heard)) {
    isp_put_bayer_phase(p, phase);
  }
  bool open() { return isp_open_ocl(p, {kProcessor, texture.record}); }
  Heard heard;
  Texture texture{kWidth, kHeight};
  IspPipelinePtr owner;
  IspPipeline* const p = owner.get();
};

TEST_F(Kernel, DrawsAndCountsAsTheProcessorDoes) {
  std::mt19937 random(7);
  std::vector<uint16_t> linear(65536);
  for (uint16_t& v : linear) v = uint16_t(random());
  const std::array<uint8_t, 4> none{}, all{255, 255, 255, 255};
  // These steps change the settings one after the other. After each step the device must draw the same picture as the
  // CPU.
  const std::pair<const char*, std::function<void(IspPipeline*)>> steps[] = {
      {"plain", [](IspPipeline*) {}},
      {"gains",
       [](IspPipeline* p) {
         isp_put_wb_gain(p, {40, -20, 90});
       }},
      {"hue", [](IspPipeline* p) { isp_put_hsb(p, 50, 255, 20); }},
      {"tone", [](IspPipeline* p) { isp_put_contrast_gamma(p, 30, 70); }},
      {"matrix",
       [](IspPipeline* p) {
         isp_put_color_matrix(p, {60, -59, 0, -1, 3, -1, 0, -40, 41}, true);
       }},
      {"flip x", [](IspPipeline* p) { isp_put_mirror(p, true, false); }},
      {"stages off", [](IspPipeline* p) { isp_put_process_flags(p, kIspLinear); }},
      {"linear", [&](IspPipeline* p) { isp_put_linear(p, reinterpret_cast<uint8_t*>(linear.data()), linear.data()); }},
      {"same table, other entries",
       [&](IspPipeline*) { std::ranges::generate(linear, [&] { return random() % 4096; }); }},
      {"flip y, negative",
       [](IspPipeline* p) { isp_put_mirror(p, false, true), isp_put_option(p, kIspNegative, true); }},
      {"levels",
       [](IspPipeline* p) {
         isp_put_level_range(p, {10, 0, 30, 99}, {200, 255, 140, 100});
       }},
      {"all", [](IspPipeline* p) { isp_put_process_flags(p, 0x3F), isp_put_mirror(p, true, true); }},
      {"levels off", [&](IspPipeline* p) { isp_put_level_range(p, none, all); }},
  };
  const PictureRect whole{0, 0, kWidth, kHeight}, part{6, 10, 24, 26};
  for (const auto& [depth, phase] : {std::pair{8, 0}, {8, 2}, {12, 1}, {16, 3}}) {
    Pipeline processor(depth, phase), device(depth, phase);
    ASSERT_TRUE(device.open());
    std::vector<uint16_t> samples(kWidth * kHeight);
    // Some samples lie beyond white.
    for (uint16_t& v : samples) v = uint16_t(depth == 12 ? random() % 4200 : random());
    std::fill_n(samples.begin(), kWidth * 4, uint16_t{0x0707});  // the first rows show a plain grey
    const IspRaw raw{{reinterpret_cast<uint8_t*>(samples.data()), samples.size() * 2}, {}};
    for (const auto& [name, step] : steps) {
      for (const PictureRect* region : {static_cast<const PictureRect*>(nullptr), &part}) {
        SCOPED_TRACE(testing::Message() << depth << " bits, " << name << (region ? ", region" : ""));
        for (Pipeline* one : {&processor, &device}) {
          step(one->p);
          isp_request_histogram(one->p, IspHistogram::NextFrame);
          isp_put_raw_histogram(one->p, true);
        }
        const PictureRect& r = region ? *region : whole;
        std::vector<uint8_t> expected(isp_row_bytes(IspFormat::Rgb24, r.width()) * size_t(r.height()));
        ASSERT_TRUE(isp_process_frame(processor.p, raw, expected, region));
        ASSERT_TRUE(isp_upload_frame(device.p, raw, region) && isp_run_ocl(device.p));
        ASSERT_EQ(device.texture.picture(r.width(), r.height()), expected);
        ASSERT_EQ(device.heard.bins, processor.heard.bins);
        // The device makes the raw histogram before it applies the level ranges, the CPU afterwards. So these
        // histograms agree only without level ranges.
        if (isp_settings(device.p).level_low == none) {
          ASSERT_EQ(device.heard.counts, processor.heard.counts);
        }
      }
    }
  }
}

TEST_F(Kernel, OnePushWhiteBalanceGivesNeutralGrey) {
  Pipeline device(8, 0);
  ASSERT_TRUE(device.open());
  isp_put_wb_gain(device.p, {60, 0, -60});  // the measurement must not depend on earlier gains
  isp_put_rect(device.p, IspArea::WhiteBalance, {10, 12, 20, 16});
  // `samples` begins with the lowest row, so its second half is the upper half of this region. White balance measures
  // there. The samples there are those of a grey surface in yellowish light.
  const PictureRect region{6, 10, 24, 26};
  std::vector<uint8_t> samples;
  for (size_t y = 0; y < 16; y++)
    for (size_t x = 0; x < 18; x++)
      samples.push_back(y < 8 ? 200 : std::array<uint8_t, 3>{50, 100, 80}[bayer_colour_table[x % 2 * 2 + y % 2]]);
  device.heard.balances = 0;
  isp_start_white_balance(device.p);
  for (int i = 0; i < 2; i++) ASSERT_TRUE(isp_upload_frame(device.p, {samples, {}}, &region) && isp_run_ocl(device.p));
  EXPECT_EQ(device.heard.balances, 1);
  const uint8_t* pixel = &device.texture.bytes[size_t(3 * device.texture.pitch + 5 * 4)];
  EXPECT_THAT(std::vector(pixel, pixel + 4), testing::ElementsAre(100, 100, 100, 255));

  std::ranges::replace(samples, 100, 255);
  isp_start_white_balance(device.p);
  ASSERT_TRUE(isp_upload_frame(device.p, {samples, {}}, &region) && isp_run_ocl(device.p));
  EXPECT_TRUE(isp_white_refused(device.p));
  EXPECT_EQ(device.heard.balances, 2);
  EXPECT_THAT(std::vector(pixel, pixel + 4), testing::ElementsAre(100, 255, 100, 255)) << "as balanced as before";
}

TEST_F(Kernel, OnlyTheNewestThreeFramesWait) {
  Pipeline device(8, 0);
  ASSERT_TRUE(device.open());
  for (uint8_t grey = 1; grey <= 8; grey++)
    ASSERT_TRUE(isp_upload_frame(device.p, {std::vector<uint8_t>(kWidth * kHeight, grey), {}}, nullptr));
  std::vector<int> drawn;
  while (isp_run_ocl(device.p)) drawn.push_back(device.texture.bytes[0]);
  EXPECT_THAT(drawn, testing::ElementsAre(6, 7, 8));
}

TEST_F(Kernel, SumsCarryOnADeviceWithAtomicsOf32Bits) {
  OclApi cl = *ocl_api();
  cl.clBuildProgram = [](cl_program program, cl_uint n, const cl_device_id* devices, const char* options, auto, void*) {
    const std::string all = options, fewer = all.substr(0, all.find(" -DCL_KHR_INT64"));
    return ocl_api()->clBuildProgram(program, n, devices, fewer.c_str(), nullptr, nullptr);
  };
  Texture texture(320, 240);
  const auto device = OclPipeline::Open(cl, {kProcessor, texture.record}, {320, 240, 16, bayer_fourcc(0)});
  ASSERT_TRUE(device && device->write_frame(0, std::vector<uint8_t>(320 * 240 * 2, 0xFF)));
  ASSERT_TRUE(device->Run(0, {.frame = {0, 0, 320, 240}, .white_area = {0, 0, 320, 240}, .sum_white = 1}));
  EXPECT_THAT(device->sums().white, testing::Each(uint64_t{65535} * 320 * 240));
}

// ---- The kernel in a camera's stream

HRESULT start(OpenCameraForTest& c, const ZentrixSharedTexture& texture) {
  return Zentrix_StartOclWithSharedTexture(c.camera, &texture, OpenCameraForTest::on_event, &c);
}
bool draws(OpenCameraForTest& c, Texture& texture) {
  std::ranges::fill(texture.bytes, 0);
  while (!c.camera->RunOclFrame())
    if (!c.wait(ZENTRIX_EVENT_IMAGE)) return false;
  return texture.bytes[3] == 255;
}

TEST_F(Kernel, ACameraStreamsIntoTheTexture) {
  Texture texture(1024, 768), other(1024, 768);
  OpenCameraForTest c(u"Usb2CmosF3M1");
  // Binning must not make the picture in the texture smaller.
  ASSERT_EQ(Zentrix_put_Option(c.camera, ZENTRIX_OPTION_BINNING, 2), S_OK);
  ASSERT_EQ(start(c, texture.shared), S_OK);
  EXPECT_TRUE(c.camera->get_OclActive());
  EXPECT_TRUE(c.wait(ZENTRIX_EVENT_IMAGE, 10)) << "frames come though none is drawn";

  struct Call {
    HZentrix camera;
    float sum = 0;
  } call{c.camera};
  const auto on_histogram = [](const float* grey, const float*, const float*, const float*, void* ctx) {
    Call& call = *static_cast<Call*>(ctx);
    call.sum = std::accumulate(grey, grey + 256, 0.0f);
    EXPECT_FALSE(call.camera->RunOclFrame());
    EXPECT_EQ(Zentrix_Stop(call.camera), RPC_E_WRONG_THREAD);
  };
  ASSERT_EQ(Zentrix_GetHistogram(c.camera, on_histogram, &call), S_OK);
  ASSERT_TRUE(draws(c, texture));
  EXPECT_NEAR(call.sum, 1, 1e-3);
  EXPECT_EQ(texture.bytes[size_t(767 * texture.pitch + 1023 * 4 + 3)], 255);

  ASSERT_EQ(Zentrix_AbbOnePush(c.camera, nullptr, nullptr), S_OK);
  EXPECT_TRUE(c.wait(ZENTRIX_EVENT_BLACK));
  ASSERT_EQ(Zentrix_Snap(c.camera, 1), S_OK);
  EXPECT_TRUE(c.wait(ZENTRIX_EVENT_STILLIMAGE));
  ASSERT_EQ(Zentrix_put_Roi(c.camera, 100, 200, 18, 16), S_OK);
  ASSERT_EQ(c.camera->put_SharedTexture(&other.shared), S_OK);
  ASSERT_TRUE(draws(c, other));
  EXPECT_EQ(other.bytes[18 * 4 + 3], 0) << "beside the region";

  ASSERT_EQ(c.camera->put_SharedTexture(nullptr), S_OK);
  EXPECT_FALSE(c.camera->get_OclActive());
  int width = 0, height = 0;
  EXPECT_FALSE(c.pull(24, &width, &height).empty());
  ASSERT_EQ(c.camera->put_SharedTexture(&texture.shared), S_OK);
  ASSERT_TRUE(c.wait(ZENTRIX_EVENT_IMAGE, 2));
  ASSERT_EQ(Zentrix_Stop(c.camera), S_OK);
  EXPECT_FALSE(c.camera->RunOclFrame());
  EXPECT_FALSE(c.camera->get_OclActive());
}

TEST_F(Kernel, TheTextureOutlivesAChangeOfDepth) {
  OpenCameraForTest c(u"Usb3SonyCmos2M3Alt");
  int width = 0, height = 0;
  Zentrix_get_Size(c.camera, &width, &height);
  Texture texture(width, height);
  ASSERT_EQ(Zentrix_put_Roi(c.camera, 100, 200, 18, 16), S_OK);
  ASSERT_EQ(start(c, texture.shared), S_OK);
  for (const int high : {0, 1, 0}) {
    ASSERT_TRUE(succeeded(Zentrix_put_Option(c.camera, ZENTRIX_OPTION_BITDEPTH, high)));
    EXPECT_TRUE(draws(c, texture));
  }
  Zentrix_Stop(c.camera);
}

TEST_F(Kernel, WrongTexturesAreRefusedAndOtherObstaclesLeaveItToTheProcessor) {
  OpenCameraForTest c(u"Usb2CmosF3M1");
  void* const p = &c;
  for (const ZentrixTexture& wrong : {ZentrixTexture{1022, 768, 4096, p},
                                      {1024, 770, 4096, p},
                                      {1024, 768, 4092, p},
                                      {1024, 768, 4098, p},
                                      {1024, 768, -4096, p},
                                      {1024, 768, 4096, nullptr}})
    EXPECT_EQ(start(c, {&kProcessor, &wrong}), E_INVALIDARG);
  EXPECT_EQ(start(c, {&kProcessor, nullptr}), E_INVALIDARG);
  EXPECT_EQ(Zentrix_StartOclWithSharedTexture(c.camera, nullptr, nullptr, nullptr), E_INVALIDARG);

  const struct {
    const char16_t* model;
    uint32_t size;
    ZentrixDevice device;
  } cases[] = {{u"Usb2CmosF3M1", 1, {0x1234, ZENTRIX_DEVICE_CPU}},
               {u"Usb3CooledCcd1M43Mono", 0, kProcessor},
               {u"Usb2FpgaCcdA3M1", 1, kProcessor}};
  for (const auto& k : cases) {
    OpenCameraForTest other(k.model);
    int width = 0, height = 0;
    Zentrix_put_eSize(other.camera, k.size);
    Zentrix_get_Size(other.camera, &width, &height);
    const Texture texture(width, height);
    ASSERT_EQ(start(other, {&k.device, &texture.record}), S_OK);
    EXPECT_FALSE(other.camera->get_OclActive());
    EXPECT_FALSE(other.pull(24, &width, &height).empty());
  }
}

}  // namespace
