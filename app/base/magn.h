// Named magnifications, each with the image pixels that make a metre. User-interface thread only.
#pragma once
#include <QObject>
#include <QString>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

struct MagnEntry {
  QString name;  // 31 characters at most
  double pixelsPerMetre = 0;
  QString symbol;  // of the unit in which it was entered; 15
  bool operator==(const MagnEntry&) const = default;
};

constexpr int kMagnLimit = 1024;

class Magnifications : public QObject {
  Q_OBJECT
 public:
  const std::vector<MagnEntry>& table() const { return table_; }
  int index() const { return index_; }  // of the objective in use; -1: none
  const MagnEntry* current() const { return index_ < 0 ? nullptr : &table_[static_cast<size_t>(index_)]; }

  // The only ways to change them. An index without an entry: nothing happens.
  void put(std::vector<MagnEntry>, int index);
  void choose(int index) { put(table_, index); }

  // Another source has opened. A camera gets back what was last chosen or measured with it, by its name; one that never
  // had any begins without. So does a film (no name), and what is chosen meanwhile is forgotten with it.
  void put_source(const QString& camera);

 signals:
  void changed();

 private:
  std::vector<MagnEntry> table_;
  int index_ = -1;
  std::string camera_;
};
Magnifications& magnifications();
bool has_magnification(const QString& name);  // in capitals or not: names are unique
// in_use: it was measured on the live picture, so it is that of the objective in use, and chosen.
void add_magnification(const MagnEntry&, bool in_use);

std::vector<uint8_t> magn_write(const std::vector<MagnEntry>&, int index);
// false: another size or digest; table and index stay as they were. Entries without a name or a usable value are left
// out, the index follows its entry.
bool magn_read(std::span<const uint8_t> file, std::vector<MagnEntry>&, int& index);

void magn_load();  // from the user's file, which each change goes into from then on. A damaged one is set aside and
                   // told
