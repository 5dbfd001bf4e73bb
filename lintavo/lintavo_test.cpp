#include "lintavo/lintavo.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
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
      {format_text("%s%s", QString("%d"), std::string("%n")), "%d%n"},  // a value is never read as a format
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
  const std::string path = testing::TempDir() + "lintavo_test." + std::to_string(getpid());
  const auto load = [&](const std::string& lines) {
    std::ofstream(path) << lines;
    return lintavo_load(QString::fromStdString(path)).toStdString();
  };
  EXPECT_EQ(load("ids_language_wrong = %s: %s\nIDD_OPENURL = Titel\nIDD_OPENURL.url = zw\xC3\xB6lf\n"), "");
  EXPECT_EQ(lintavo_string(QString("ids_language_wrong")), "%s: %s");
  EXPECT_THAT(lintavo_dialog("IDD_OPENURL"),
              ElementsAre(testing::Pair("", "Titel"), testing::Pair("url", QString::fromUtf8("zw\xC3\xB6lf"))));
  // Of these lines, only the second is free of errors.
  const std::string wrong = load(
      "ids_language_wrong = %s von %d\nIDD_OPENURL = Neu\nids_cancel = Abbr\xFC"
      "chen\nids_menu_file = Datei\n");
  EXPECT_EQ(wrong,
            "line 1: ids_language_wrong has other places for values than the English text\n"
            "line 3: ids_cancel is not written in UTF-8\nline 4: ids_menu_file is the key of no text");
  EXPECT_EQ(lintavo_string("ids_language_wrong"), "%s: %s");
  EXPECT_EQ(lintavo_string("ids_cancel"), "Cancel");
  EXPECT_EQ(lintavo_string("IDD_OPENURL"), "Neu");
  std::remove(path.c_str());
  EXPECT_NE(lintavo_load(QString::fromStdString(path)), "");
}

// Runs the build's tool join_texts on a small tree of folders. The tool must name each text that is missing, malformed,
// or given twice with different words.
TEST(JoinTexts, RefusesWhatWouldBeMissed) {
  namespace fs = std::filesystem;
  const fs::path root = testing::TempDir() + "join_texts_test." + std::to_string(getpid()),
                 tool = fs::read_symlink("/proc/self/exe").parent_path() / "join_texts";
  const auto join = [&](const std::string& code, const std::string& texts, const std::string& more) {
    fs::remove_all(root);
    for (const char* dir : {"a/b", "c", "loose"}) fs::create_directories(root / dir);
    for (const char* dir : {"a/b", "c"}) std::ofstream(root / dir / "CMakeLists.txt") << "folder()";
    std::ofstream(root / "a/b/code.cpp") << code;
    std::ofstream(root / "a/b/texts.en") << texts;
    std::ofstream(root / "c/texts.en") << more;
    std::ofstream(root / "loose/code.cpp") << "\"ids_not_built\"";
    std::ofstream(root / "a/b/code_test.cpp") << "\"ids_only_tested\"";
    const std::string out = (root / "out").string();
    const int result =
        std::system((tool.string() + ' ' + root.string() + ' ' + out + ".cpp " + out + ".d 2> " + out).c_str());
    std::ifstream said(result == 0 ? out + ".cpp" : out);
    return std::string(std::istreambuf_iterator<char>(said), {});
  };
  EXPECT_THAT(join("x(\"ids_a\"); // \"ids_comment\"\nlocalise(\"IDD_B\"); f(\"ids_%s\", \"ids_abbr_\", 1'000);",
                   "ids_a = \"A\"", "IDD_B.5 = b\nids_a = \"A\""),
              AllOf(HasSubstr(R"({"ids_a", "\"A\"", ""})"), HasSubstr(R"({"IDD_B.5", "b", ""})")));
  const struct {
    const char *code, *texts, *more, *said;
  } rows[] = {{"\n\nx(\"ids_a\");", "", "", "a/b/code.cpp:3: no texts.en has the text ids_a\n"},
              {"/* \n */ lintavo_string( \"any\")", "", "", "a/b/code.cpp:2: no texts.en has the text any\n"},
              {"R\"(ids_\"x\" //)\"; localise(\"IDD_C\")", "IDD_CC.1 = c", "",
               "a/b/code.cpp:1: no texts.en has the text IDD_C\n"},
              {"", "ids_a = one", "# \nids_a = two", "c/texts.en:2: ids_a has another text in a/b/texts.en:1\n"},
              {"", "ids_a = %ld", "", "a/b/texts.en:1: ids_a has a place"},
              {"", "ids_a", "", "a/b/texts.en, line 1: no '='\n"}};
  for (const auto& row : rows) EXPECT_THAT(join(row.code, row.texts, row.more), testing::StartsWith(row.said));
  fs::remove_all(root);
}
