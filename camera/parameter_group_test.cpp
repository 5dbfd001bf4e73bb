#include "camera/parameter_group_file.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <random>

#include "platform/bytes.h"

namespace {

using std::literals::string_view_literals::operator""sv;

uint32_t crc_of(const std::vector<uint8_t>& blob) {
  return platform::ByteReader(std::span(blob).last(4)).u32();
}

std::vector<uint8_t> sealed(const std::vector<uint8_t>& blob) {
  uint32_t crc = 0xFFFFFFFF;
  for (const uint8_t x : blob) {
    crc ^= x;
    for (int bit = 0; bit < 8; bit++) crc = crc >> 1 ^ (crc & 1 ? 0xEDB88320 : 0);
  }
  platform::ByteWriter out;
  out.bytes(blob);
  out.u32(~crc);
  return out.take();
}

TEST(ParameterGroup, EmptyListsOfOneModelDifferByWhiteBalanceMode) {
  const auto plain = pgt_build_blob({}, u"Usb2CmosF3M1"), gains = pgt_build_blob({}, u"Usb2CmosF3M1@WBRGB");
  EXPECT_EQ(plain.size(), 84u);
  EXPECT_EQ(crc_of(plain), 0xF70E542Au);
  EXPECT_EQ(crc_of(gains), 0x1F2FF0D4u);
  std::vector<PgtRecord> records(1);
  EXPECT_EQ(pgt_parse_blob(gains, u"Usb2CmosF3M1", records), kPgtProduct);
  EXPECT_EQ(records.size(), 1u);
  EXPECT_EQ(pgt_parse_blob(plain, u"Usb2CmosF3M1", records), 0);
  EXPECT_EQ(records.size(), 0u);
}

// Each byte of an older record has a value that depends on its offset. So the test can tell from which offset a byte of
// the converted record was copied.
TEST(ParameterGroup, OlderLayoutsAreConverted) {
  struct Old {
    std::array<uint8_t, 16> tag;
    size_t size;
    int speed, fan, black_level, tec_target;  // offsets in the old record; -1 marks a value that it doesn't have
  };
  const Old olds[] = {
      {{0x5E, 0x00, 0xDF, 0x46, 0x10, 0x5A, 0x6D, 0x49, 0xA8, 0xDB, 0x3D, 0x6E, 0xDC, 0x00, 0x74, 0x2D},
       376,
       368,
       -1,
       -1,
       -1},
      {{0x6A, 0xFC, 0x10, 0xB5, 0x35, 0xD2, 0xE2, 0x45, 0x85, 0xE4, 0xE5, 0xE5, 0xEB, 0x39, 0x7F, 0x15},
       384,
       376,
       -1,
       -1,
       -1},
      {{0x26, 0x26, 0xEA, 0xF3, 0xA5, 0x2C, 0x00, 0x41, 0x88, 0xB4, 0x05, 0x33, 0x9A, 0xCA, 0x7D, 0x57},
       392,
       376,
       379,
       -1,
       384},
      {{0x31, 0xFF, 0xA4, 0xDA, 0x3F, 0xF6, 0xD8, 0x4B, 0x80, 0x3F, 0x0A, 0xDD, 0xB3, 0x09, 0x14, 0x16},
       400,
       376,
       379,
       -1,
       384},
      {{0x03, 0x86, 0xA7, 0x33, 0x01, 0x4F, 0x53, 0x47, 0x8C, 0xFF, 0x79, 0x82, 0xB7, 0x93, 0xB1, 0xAF},
       400,
       376,
       379,
       382,
       384},
  };
  const auto byte = [](size_t offset) { return static_cast<uint8_t>(offset * 7 + 1); };
  for (const Old& old : olds) {
    std::vector<uint8_t> blob = pgt_build_blob({}, u"M");
    std::ranges::copy(old.tag, blob.begin());
    blob.resize(80);
    for (size_t i = 0; i < old.size * 2; i++) blob.push_back(byte(i % old.size));
    std::vector<PgtRecord> records;
    ASSERT_EQ(pgt_parse_blob(sealed(blob), u"M", records), 0) << old.size;
    ASSERT_EQ(records.size(), 2u);
    const auto* now = reinterpret_cast<const uint8_t*>(&records[1]);
    const auto is = [&](size_t at, int from) {
      EXPECT_EQ(now[at], from < 0 ? 0 : byte(from)) << old.size << " at " << at;
    };
    is(367, 367);
    is(376, -1);  // the older layouts have no black-balance rectangle
    is(392, old.speed), is(394, old.speed + 2), is(395, old.fan), is(398, old.black_level), is(400, old.tec_target);
    EXPECT_EQ(records[1].name[127], 0) << "a name always ends";
  }
}

TEST(ParameterGroup, RefusesWhatIsDamaged) {
  std::vector<PgtRecord> records(2);
  pgt_set_name(records[0], std::u16string(200, u'x'));
  pgt_set_name(records[1], u"two"sv);
  EXPECT_EQ(pgt_name(records[0]).size(), 127u);
  const auto good = pgt_build_blob(records, u"Usb2CmosF3M1");
  std::vector<PgtRecord> back;
  ASSERT_EQ(pgt_parse_blob(good, u"Usb2CmosF3M1", back), 0);
  EXPECT_EQ(back, records);
  for (size_t n = 0; n < good.size(); n++)
    EXPECT_NE(pgt_parse_blob(std::span(good).first(n), u"Usb2CmosF3M1", back), 0) << n;
  std::mt19937 random(1);
  for (int i = 0; i < 3000; i++) {
    auto bad = good;
    bad[random() % bad.size()] ^= static_cast<uint8_t>(1 + random() % 255);
    EXPECT_NE(pgt_parse_blob(bad, u"Usb2CmosF3M1", back), 0);
  }
}

}  // namespace
