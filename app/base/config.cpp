#include "app/base/config.h"

#include <algorithm>
#include <filesystem>
#include <pugixml.hpp>

#include "lintavo/lintavo.h"
#include "platform/file.h"
#include "platform/paths.h"
#include "platform/text.h"

namespace {

QString name_of(const pugi::xml_node& root, const char* attribute, const QString& otherwise) {
  const std::string text = platform::safe_file_name(platform::trim(root.attribute(attribute).value()));
  return text.empty() ? otherwise : QString::fromStdString(text);
}

// Takes the name of a library if it is a plain file name: libraries are loaded from the folder of the executable and
// nowhere else.
void take_library(const pugi::xml_node& node, const char* attribute, std::string& name) {
  const std::string text = node.attribute(attribute).value();
  if (!text.empty() && text.find('/') == std::string::npos && text != "." && text != "..") name = text;
}

}  // namespace

Config parse_config(std::string_view xml, QString& error) {
  pugi::xml_document document;
  const pugi::xml_parse_result parsed = document.load_buffer(xml.data(), xml.size());
  if (!parsed) {
    const auto end = xml.begin() + std::min<ptrdiff_t>(parsed.offset, static_cast<ptrdiff_t>(xml.size()));
    error = QString("%1 (%2)").arg(parsed.description()).arg(std::count(xml.begin(), end, '\n') + 1);
    return {};
  }
  const pugi::xml_node root = document.child("ortelan");
  if (!root) {
    error = QString("<%1>").arg(document.document_element().name());
    return {};
  }
  Config config;
  config.company = name_of(root, "company", config.company);
  config.application = name_of(root, "application", config.application);
  config.astronomy = std::string_view(root.attribute("mode").value()) == "astronomy";
  config.camerasidebar = root.attribute("camerasidebar").value();
  config.open_camera = std::string_view(root.attribute("opencamera").value()) == "true";
  take_library(root.child("library"), "zentrix", config.zentrix);
  take_library(root.child("library"), "quorlan", config.quorlan);
  for (const pugi::xml_node& item : root.child("unit").children()) {
    const QString abbr = QString(item.attribute("abbr").value());
    const auto ratio = platform::parse_number(item.attribute("ratio").value());
    if (abbr.isEmpty() || !ratio || !(*ratio >= 1e-36 && *ratio <= 1e36)) continue;
    if (config.units.size() + 1 == kUnitSlots) break;
    config.units.push_back({true, true, *ratio, abbr.left(63), abbr.left(15), abbr.left(15)});
  }
  for (const pugi::xml_node& item : root.child("wdmdshow").children()) {
    const auto flag = [&](const char* name) { return std::string_view(item.attribute(name).value()) == "true"; };
    VideoDeviceRow row{item.attribute("pidvid").value(),
                       item.attribute("name").value(),
                       flag("stillmatch"),
                       flag("fbs"),
                       flag("nxp"),
                       flag("retry")};
    if (!row.pidvid.empty() && !config.astronomy) config.devices.push_back(std::move(row));
  }
  return config;
}

Config read_config(const std::string& path, QString& error) {
  std::error_code missing;
  if (!std::filesystem::exists(path, missing)) return {};
  std::string why;
  const auto file = platform::read_file(path, 16 << 20, &why);
  if (!file) {
    error = QString::fromStdString(why);
    return {};
  }
  return parse_config({reinterpret_cast<const char*>(file->data()), file->size()}, error);
}

void localise_units(std::vector<UnitRecord>& units) {
  for (UnitRecord& unit : units) {
    const QString abbr = unit.abbr;
    // Returns the text with this key, or the unit's abbreviation if there is no such text.
    const auto text = [&](const QString& key) {
      const QString found = lintavo_string(key);
      return found == key ? abbr : found;
    };
    unit.name = text("ids_" + abbr).left(63);
    unit.symbol = text("ids_abbr_" + abbr).left(15);
  }
}
