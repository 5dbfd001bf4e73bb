#include "app/base/setting.h"

#include <algorithm>

#include "app/base/app_state.h"

platform::SettingsKey settings_root() {
  return platform::SettingsKey("Software").sub(g_company_name.toStdString()).sub(g_app_name.toStdString());
}
platform::SettingsKey settings_section(std::string_view section) {
  return settings_root().sub(section);
}

int Setting<int>::read(int instead) const {
  const auto stored = settings_section(section).dword(name);
  if (!stored) return instead;
  if (order == kAsSigned) return std::clamp(static_cast<int>(*stored), low, high);
  return static_cast<int>(std::clamp(*stored, static_cast<uint32_t>(low), static_cast<uint32_t>(high)));
}
void Setting<int>::write(int value) const {
  settings_section(section).put_dword(name, static_cast<uint32_t>(value));
}

bool Setting<bool>::read(bool instead) const {
  return settings_section(section).dword(name).value_or(instead) != 0;
}
void Setting<bool>::write(bool on) const {
  settings_section(section).put_dword(name, on);
}

QString Setting<QString>::read() const {
  return QString::fromStdString(settings_section(section).text(name).value_or(otherwise));
}
void Setting<QString>::write(const QString& text) const {
  settings_section(section).put_text(name, text.toStdString());
}

std::vector<uint8_t> Setting<std::vector<uint8_t>>::read() const {
  return settings_section(section).binary(name).value_or(std::vector<uint8_t>());
}
void Setting<std::vector<uint8_t>>::write(std::span<const uint8_t> bytes) const {
  settings_section(section).put_binary(name, bytes);
}
