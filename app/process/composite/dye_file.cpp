#include "app/process/composite/dye_file.h"

#include <QFileInfo>
#include <QStringDecoder>
#include <algorithm>
#include <array>
#include <charconv>
#include <string_view>

#include "app/base/user_file.h"
#include "platform/file.h"
#include "platform/paths.h"
#include "platform/text.h"

namespace {

constexpr char kExtension[] = ".dye";
constexpr uint64_t kLargestFile = 4 << 20;
constexpr int kEnd = -1;

using Numbers = std::array<int, 5>;

bool name_before(const DyeRecord& a, const DyeRecord& b) {
  return a.name.compare(b.name, Qt::CaseInsensitive) < 0;
}

std::string_view take_line(std::string_view& text) {
  std::string_view line = text.substr(0, text.find('\n'));
  text.remove_prefix(std::min(text.size(), line.size() + 1));
  if (line.ends_with('\r')) line.remove_suffix(1);
  return line;
}

std::optional<Numbers> take_numbers(std::string_view& line) {
  Numbers numbers;
  for (int& number : numbers) {
    line = platform::trim(line);
    const auto [end, error] = std::from_chars(line.data(), line.data() + line.size(), number);
    if (error != std::errc()) return {};
    line.remove_prefix(static_cast<size_t>(end - line.data()));
  }
  return numbers;
}

QString decode(std::string_view name) {
  const QByteArrayView bytes(name.data(), static_cast<qsizetype>(name.size()));
  QStringDecoder utf8(QStringDecoder::Utf8, QStringDecoder::Flag::Stateless);
  const QString text = utf8(bytes);
  return utf8.hasError() ? QString::fromLatin1(bytes) : text;
}

std::optional<DyeList> read_file(const std::string& path) {
  const auto bytes = platform::read_file(path, kLargestFile);
  return bytes ? std::optional(parse_dyes(*bytes)) : std::nullopt;
}

// Returns whether the list can be used. An empty list can only be used if its file has the end line: then the user has
// deleted all dyes.
bool usable(const DyeList& list) {
  return list.complete || !list.dyes.empty();
}

}  // namespace

int DyeList::insert(DyeRecord dye) {
  const auto place = std::ranges::upper_bound(dyes, dye, name_before) - dyes.begin();
  dyes.insert(dyes.begin() + place, std::move(dye));
  return static_cast<int>(place);
}

DyeList parse_dyes(std::span<const uint8_t> file) {
  std::string_view text(reinterpret_cast<const char*>(file.data()), file.size());
  DyeList list;
  const std::string_view header = take_line(text);
  list.header = QByteArray(header.data(), static_cast<qsizetype>(header.size()));
  while (!text.empty() && !list.complete) {
    std::string_view line = take_line(text);
    const std::optional<Numbers> numbers = take_numbers(line);
    if (!numbers) continue;
    const auto ends = std::ranges::count(*numbers, kEnd);
    list.complete = ends == std::ssize(*numbers);
    const std::string_view name = platform::trim(line);
    if (ends > 0 || name.empty()) continue;
    const auto [emission, excitation, red, green, blue] = *numbers;
    const auto byte = [](int value) { return static_cast<uint8_t>(value); };
    list.dyes.push_back({decode(name), excitation, emission, make_color(byte(red), byte(green), byte(blue))});
  }
  std::ranges::stable_sort(list.dyes, name_before);
  return list;
}

bool dye_file_exists() {
  return QFileInfo::exists(QString::fromStdString(platform::find_exe_side_file(kExtension))) ||
         QFileInfo::exists(QString::fromStdString(platform::get_user_data_path(kExtension)));
}

std::optional<DyeList> read_factory_dyes() {
  return read_file(platform::find_exe_side_file(kExtension));
}

std::optional<DyeList> read_dyes() {
  const std::optional<DyeList> own = read_file(platform::get_user_data_path(kExtension));
  return own && usable(*own) ? own : read_factory_dyes();
}

std::optional<DyeList> read_dyes_to_edit() {
  read_user_file(kExtension, kLargestFile, [](std::span<const uint8_t> bytes) { return usable(parse_dyes(bytes)); });
  return read_dyes();
}

void write_dyes(const DyeList& list) {
  QByteArray file = list.header + "\r\n";
  for (const DyeRecord& dye : list.dyes) {
    for (const int n : {dye.emission, dye.excitation, red_of(dye.colour), green_of(dye.colour), blue_of(dye.colour)})
      file += QByteArray::number(n) + '\t';
    file += dye.name.toUtf8() + "\r\n";
  }
  file += "-1\t-1\t-1\t-1\t-1";
  write_user_file(kExtension, {reinterpret_cast<const uint8_t*>(file.constData()), static_cast<size_t>(file.size())});
}
