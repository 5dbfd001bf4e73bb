#include "lintavo/lintavo.h"

#include <gmock/gmock.h>

#include <cstdio>
#include <fstream>

#include "lintavo/text_file.h"

using testing::ElementsAre;
using testing::HasSubstr;

TEST(Lintavo, TextFileForm) {
  std::string seen;
  const auto wrong = lintavo::parse_texts(
      "\xEF\xBB\xBF# comment\r\n\n  ids_a =  one \\\\ two\\n\\tthree = 3  \r\nids_b = end\\ \nids_c = 5\\%d of %s, 100 "
      "%, %% and %.2f%.\n"
      "no equals\nids d = x\nids_e =\nids_f = \\q\nids_g = %-5d %lu %.*f",
      [&](lintavo::Text text) {
        seen += std::to_string(text.line) + '|' + text.key + '|' + text.text + '|' + text.places + ";";
      });
  EXPECT_EQ(seen,
            "3|ids_a|one \\ two\n\tthree = 3|;4|ids_b|end |;5|ids_c|5%d of %s, 100 %, %% and %.2f%.|sf;10|ids_g|%-5d "
            "%lu %.*f|???;");
  EXPECT_THAT(wrong, ElementsAre("line 6: no '='", HasSubstr("line 7: a key"), "line 8: ids_e has no text",
                                 "line 9: unknown escape"));
}

TEST(Lintavo, FormatText) {
  const struct {
    QString got, want;
  } rows[] = {
      {format_text("%s: %d",
                   "Gr\xC3\xB6\xC3\x9F"
                   "e",
                   -5),
       QString::fromUtf8("Gr\xC3\xB6\xC3\x9F"
                         "e: -5")},
      {format_text("%04u-%02u|%4d|%04d", 2024u, uint8_t{7}, 12, -5), "2024-07|  12|-005"},
      {format_text("%.2f %.0f %f", 1.005f, 2.5, 3), "1.00 2 3.000000"},
      {format_text("%04x %X", 0xabcu, uint16_t{255}), "0abc FF"},
      {format_text("100 % %%"), "100 % %"},
      {format_text("%s%s", QString("%d"), std::string("%n")), "%d%n"},  // values are never formats
      {format_text("%s and %d", "one"), "one and %d"},
      {format_text("%d %s %d", "text", 5, 1.5), "text 5 1.5"},
      {format_text("%n %lu", 5), "%n %lu"},
      {format_text("%u", UINT64_MAX), "18446744073709551615"},
  };
  for (const auto& row : rows) EXPECT_EQ(row.got.toStdString(), row.want.toStdString());
}

TEST(Lintavo, LanguageFileReplacesTexts) {
  EXPECT_EQ(lintavo_string("ids_nobody_gives_this"), "ids_nobody_gives_this");
  EXPECT_FALSE(lintavo_string("").isEmpty());
  const std::string path = testing::TempDir() + "lintavo_test.txt";
  std::ofstream(path) << "ids_test_count = %d von %s\nIDD_TEST = Titel\nIDD_TEST.12 = zw\xC3\xB6lf\nIDD_TEST.7 = "
                         "sieben\nIDD_TESTS.8 = acht\n";
  EXPECT_EQ(lintavo_load(QString::fromStdString(path)), "");
  EXPECT_EQ(lintavo_string(QString("ids_test_count")), "%d von %s");
  EXPECT_THAT(lintavo_dialog("IDD_TEST"), ElementsAre(testing::Pair(0, "Titel"), testing::Pair(7, "sieben"),
                                                      testing::Pair(12, QString::fromUtf8("zw\xC3\xB6lf"))));
  // Other places for values would lose or mix up what the callers pass: the old text stays.
  std::ofstream(path) << "ids_test_count = %s von %d\nIDD_TEST = Neu\n";
  EXPECT_THAT(lintavo_load(QString::fromStdString(path)).toStdString(), HasSubstr("line 1: ids_test_count"));
  EXPECT_EQ(lintavo_string("ids_test_count"), "%d von %s");
  EXPECT_EQ(lintavo_string("IDD_TEST"), "Neu");
  std::remove(path.c_str());
  EXPECT_NE(lintavo_load(QString::fromStdString(path)), "");
}
