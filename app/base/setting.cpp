#include "app/base/setting.h"

#include <algorithm>
#include <map>
#include <optional>
#include <string>
#include <utility>

#include "app/base/app_state.h"

platform::SettingsKey settings_root() {
  return platform::SettingsKey("Software").sub(g_company_name.toStdString()).sub(g_app_name.toStdString());
}
platform::SettingsKey settings_section(std::string_view section) {
  return settings_root().sub(section);
}

namespace {

struct Value {
  std::optional<uint32_t> number;
  std::optional<std::string> text;
  std::optional<std::vector<uint8_t>> bytes;
};
std::map<std::pair<std::string, std::string>, Value> g_values;  // the key is section and name

Value& value_of(std::string_view section, std::string_view name) {
  const auto [at, fresh] = g_values.try_emplace({std::string(section), std::string(name)});
  if (fresh) {
    const platform::SettingsKey stored = settings_section(section);
    at->second = {stored.dword(name), stored.text(name), stored.binary(name)};
  }
  return at->second;
}

}  // namespace

void forget_settings() {
  for (const auto& [place, value] : g_values) settings_section(place.first).remove(place.second);
  g_values.clear();
}

int Setting<int>::read(int instead) const {
  const auto stored = value_of(section, name).number;
  if (!stored) return instead;
  if (order == kAsSigned) return std::clamp(static_cast<int>(*stored), low, high);
  return static_cast<int>(std::clamp(*stored, static_cast<uint32_t>(low), static_cast<uint32_t>(high)));
}
void Setting<int>::write(int value) const {
  const auto number = static_cast<uint32_t>(value);
  value_of(section, name) = {.number = number};
  settings_section(section).put_dword(name, number);
}

bool Setting<bool>::read(bool instead) const {
  return value_of(section, name).number.value_or(instead) != 0;
}
void Setting<bool>::write(bool on) const {
  Setting<int>{section, name}.write(on);
}

QString Setting<QString>::read() const {
  return QString::fromStdString(value_of(section, name).text.value_or(otherwise));
}
void Setting<QString>::write(const QString& text) const {
  const std::string utf8 = text.toStdString();
  value_of(section, name) = {.text = utf8};
  settings_section(section).put_text(name, utf8);
}

std::vector<uint8_t> Setting<std::vector<uint8_t>>::read() const {
  return value_of(section, name).bytes.value_or(std::vector<uint8_t>());
}
void Setting<std::vector<uint8_t>>::write(std::span<const uint8_t> bytes) const {
  value_of(section, name) = {.bytes = std::vector(bytes.begin(), bytes.end())};
  settings_section(section).put_binary(name, bytes);
}
