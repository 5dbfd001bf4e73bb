#include "app/base/targets.h"

#include <algorithm>

#include "app/base/app_state.h"
#include "app/base/setting.h"
#include "app/base/shell.h"
#include "app/base/user_file.h"
#include "platform/bytes.h"
#include "platform/md5.h"

namespace {
constexpr char kMagic[] = "TGT1";
constexpr Setting<QString> kTarget{"Settings", "Target"};
}  // namespace

std::vector<uint8_t> tgt_write(const QStringList& list) {
  platform::ByteWriter out;
  out.text8(kMagic);
  out.u32(static_cast<uint32_t>(list.size()));
  for (const QString& name : list) {
    const std::u16string text = name.toStdU16String();
    out.u32(static_cast<uint32_t>(text.size()));
    out.text16(text, text.size());
  }
  const auto digest = platform::md5(out.data());
  out.bytes(digest);
  return out.take();
}

bool tgt_read(std::span<const uint8_t> file, QStringList& list) {
  if (file.size() < 24 || !std::ranges::equal(platform::md5(file.first(file.size() - 16)), file.last(16))) return false;
  platform::ByteReader in(file.first(file.size() - 16));
  if (!std::ranges::equal(in.bytes(4), platform::as_bytes(kMagic))) return false;
  const uint32_t count = in.u32();
  if (count > in.left() / 6) return false;
  QStringList names;
  for (uint32_t i = 0; i < count; ++i) {
    const uint32_t length = in.u32();
    if (length < 1 || length > kLongestTarget) return false;
    names += QString::fromStdU16String(in.text16(length));
  }
  if (!in.ok() || in.left() != 0) return false;
  list = names;
  return true;
}

void load_targets() {
  read_user_file(".tgt", kLargestTargetFile,
                 [](std::span<const uint8_t> file) { return tgt_read(file, app().targets); });
}

QString current_target() {
  const QString name = kTarget.read();
  return app().targets.contains(name) ? name : QString();
}

void apply_target_list(const QStringList& list) {
  if (list == app().targets) return;
  app().targets = list;
  write_user_file(".tgt", tgt_write(list));
  if (has_shell()) shell().refresh_boxes();
}

void set_target(const QString& name) {
  kTarget.write(name);
}
