#include "app/base/magn.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <utility>

#include "app/base/record_text.h"
#include "app/base/setting.h"
#include "app/base/user_file.h"
#include "platform/bytes.h"
#include "platform/file.h"
#include "platform/md5.h"
#include "platform/paths.h"

namespace {

constexpr int kNameUnits = 32;
constexpr size_t kEntryBytes = 104, kFileBytes = kMagnLimit * kEntryBytes + 4 + 16;

constexpr char kNeverAny[] = "?";
Setting<QString> last_of(const std::string& camera) {
  return {"CameraMagnifications", camera, kNeverAny};
}
// What earlier versions kept by the name in the list, until a camera of that name takes it. Under no name: what was in
// use for all cameras, until the first one does.
Setting<QString> left_for(const std::string& listed) {
  return {"Magnifications", listed, kNeverAny};
}

// With its value: the name may have gone to the scale of another camera since.
QString in_words(const MagnEntry& entry) {
  return QString::number(entry.pixelsPerMetre, 'g', 17) + ' ' + entry.name;
}

// What a camera keeps of the one in use. Earlier versions had it in words only.
QString reference(const MagnEntry* entry) {
  return entry ? in_words(*entry) + '\n' + entry->model : QString();
}
QString name_in(const QString& reference) {
  return reference.section('\n', 0, 0).section(' ', 1);
}

// The models of all entries that are the same in words, a line for each.
Setting<QString> measured_with(const std::string& words) {
  return {"MagnificationModels", words};
}

struct IgnoringCase {  // as the names of settings do
  bool operator()(const std::string& a, const std::string& b) const { return qstricmp(a.c_str(), b.c_str()) < 0; }
};
using Models = std::map<std::string, QStringList, IgnoringCase>;

void keep_models(const std::vector<MagnEntry>& table) {
  Models models;
  for (const MagnEntry& entry : table) models[in_words(entry).toStdString()] << entry.model;
  for (const auto& [words, lines] : models) measured_with(words).write(lines.join('\n'));
}

void restore_models(std::vector<MagnEntry>& table) {
  Models models;
  for (MagnEntry& entry : table) {
    const std::string words = in_words(entry).toStdString();
    const auto [left, first] = models.try_emplace(words);
    if (first) left->second = measured_with(words).read().split('\n');
    if (!left->second.empty()) entry.model = left->second.takeFirst();
  }
}

}  // namespace

Magnifications& magnifications() {
  static Magnifications magnifications;
  return magnifications;
}

void Magnifications::put(std::vector<MagnEntry> table, int index) {
  if (index < -1 || index >= std::ssize(table) || (index == index_ && table == table_)) return;
  if (table != table_) keep_models(table);
  table_ = std::move(table);
  index_ = index;
  remember();
  emit changed();
}

void Magnifications::remember() const {
  if (!camera_.empty()) last_of(camera_).write(reference(current()));
}

void Magnifications::put_source(const QString& model, const QString& listed, const QString& lasting) {
  if (left_for({}).read() == kNeverAny) left_for({}).write(reference(current()));
  camera_ = (lasting.isEmpty() ? listed : lasting).toStdString();
  lasting_ = lasting;
  QString last = camera_.empty() ? QString() : last_of(camera_).read();
  for (const std::string& former : {listed.toStdString(), std::string()}) {
    if (last != kNeverAny) break;
    last = left_for(former).read();
    left_for(former).write({});  // nothing for a second camera
  }
  const auto found = std::ranges::find_if(
      table_, [&](const MagnEntry& entry) { return last == reference(&entry) || last == in_words(entry); });
  choose(found == table_.end() ? -1 : static_cast<int>(found - table_.begin()));
  remember();
  if (std::exchange(model_, model) != model) emit changed();  // titles
}

bool Magnifications::may_be_of(const QString& model, const QString& lasting) const {
  return !model.isEmpty() && model == model_ && (lasting.isEmpty() || lasting_.isEmpty() || lasting == lasting_);
}

int find_magnification(const QString& name, const QString& model) {
  int found = -1;
  for (int i = 0; const MagnEntry& entry : magnifications().table()) {
    if (entry.name.compare(name, Qt::CaseInsensitive) == 0) {
      if (entry.model == model) return i;
      if (entry.model.isEmpty()) found = i;
    }
    ++i;
  }
  return found;
}

void add_magnification(const MagnEntry& entry, bool in_use, const QString& lasting) {
  Magnifications& all = magnifications();
  std::vector<MagnEntry> table = all.table();
  int at = find_magnification(entry.name, entry.model), index = all.index();
  if (at < 0) {
    if (table.size() == kMagnLimit) return;
    at = static_cast<int>(table.size());
    table.emplace_back();
  }
  table[static_cast<size_t>(at)] = entry;
  // The camera that was measured has it in place of what it used under this name. Others that used the former one have
  // none: theirs is another scale.
  const auto same = [&](const QString& name) { return name.compare(entry.name, Qt::CaseInsensitive) == 0; };
  if (in_use || (all.may_be_of(entry.model, lasting) && all.current() && same(all.current()->name)))
    index = at;
  else if (index == at)
    index = -1;
  std::string camera = lasting.toStdString();
  if (last_of(camera).read() == kNeverAny) camera = entry.model.toStdString();  // it has no lasting name
  if (!in_use && same(name_in(last_of(camera).read()))) last_of(camera).write(reference(&entry));
  all.put(std::move(table), index);
}

QString magnification_title(const MagnEntry& entry, const QString& model) {
  const bool plain = entry.model.isEmpty() || (entry.model == model && find_magnification(entry.name, {}) < 0);
  return plain ? entry.name : entry.name + " (" + entry.model + ')';
}

std::vector<uint8_t> magn_write(const std::vector<MagnEntry>& table, int index) {
  platform::ByteWriter out;
  for (size_t i = 0; i < kMagnLimit; ++i) {
    if (i >= table.size()) {
      out.zeros(kEntryBytes);
      continue;
    }
    write_text(out, table[i].name, kNameUnits);
    out.f64(table[i].pixelsPerMetre);
    write_text(out, table[i].symbol, 16);
  }
  out.i32(index);
  const platform::Md5Digest digest = platform::md5(out.data());
  out.bytes(digest);
  return out.take();
}

bool magn_read(std::span<const uint8_t> file, std::vector<MagnEntry>& table, int& index) {
  if (file.size() != kFileBytes) return false;
  const auto digest = platform::md5(file.first(kFileBytes - 16));
  if (!std::ranges::equal(digest, file.last(16))) return false;
  platform::ByteReader in(file);
  std::vector<MagnEntry> found;
  std::vector<int> places;  // where each stood
  for (int i = 0; i < kMagnLimit; ++i) {
    MagnEntry entry;
    entry.name = read_text(in, kNameUnits);
    entry.pixelsPerMetre = in.f64();
    entry.symbol = read_text(in, 16);
    if (entry.name.isEmpty() || !std::isfinite(entry.pixelsPerMetre) || entry.pixelsPerMetre <= 0) continue;
    found.push_back(entry);
    places.push_back(i);
  }
  const auto place = std::ranges::find(places, in.i32());
  index = place == places.end() ? -1 : static_cast<int>(place - places.begin());
  table = std::move(found);
  return true;
}

std::vector<uint8_t> magn_export(std::vector<MagnEntry> table) {
  for (MagnEntry& entry : table) {
    if (const QString title = magnification_title(entry, {}); title.size() < kNameUnits) entry.name = title;
  }
  return magn_write(table, 0);
}

bool magn_import(std::span<const uint8_t> file, std::vector<MagnEntry>& table) {
  int index = -1;  // that of whoever wrote the file
  if (!magn_read(file, table, index)) return false;
  for (MagnEntry& entry : table) {
    const QString title = entry.name;
    for (qsizetype at = title.size(); at > 0 && (at = title.lastIndexOf(" (", at - 1)) > 0;) {
      const MagnEntry own{title.first(at), entry.pixelsPerMetre, entry.symbol};
      const QStringList models = measured_with(in_words(own).toStdString()).read().split('\n');
      if (models.contains(title.sliced(at + 2).chopped(1))) entry = own;
    }
  }
  restore_models(table);
  return true;
}

void magn_load() {
  std::vector<MagnEntry> table;
  int index = -1;
  read_user_file(".magn", kFileBytes, [&](std::span<const uint8_t> file) { return magn_read(file, table, index); });
  restore_models(table);
  Magnifications& all = magnifications();
  all.put(std::move(table), index);
  QObject::connect(&all, &Magnifications::changed, &all,
                   [&all] { write_user_file(".magn", magn_write(all.table(), all.index())); });
}
