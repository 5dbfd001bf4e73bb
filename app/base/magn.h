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
  QString symbol;      // of the unit in which it was entered; 15
  QString model = {};  // of the camera in whose picture it was measured; empty: unknown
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

  // Another source has opened. A camera gets back what was last chosen or measured with it; one that never had any
  // begins without, but for the first one ever. A film (no names) begins without, and what is chosen meanwhile is
  // forgotten with it. listed: may go to another camera with the next plug. lasting: never does; empty: there is none.
  void put_source(const QString& model, const QString& listed, const QString& lasting);
  const QString& model() const { return model_; }                      // of that source
  bool may_be_of(const QString& model, const QString& lasting) const;  // whether it is this camera, as far as one knows

 signals:
  void changed();

 private:
  void remember() const;

  std::vector<MagnEntry> table_;
  int index_ = -1;
  QString model_, lasting_;
  std::string camera_;
};
Magnifications& magnifications();
// Of this name and measured with this camera, else with an unknown one; -1: none. model empty: unknown.
int find_magnification(const QString& name, const QString& model);
// In place of the one that is found so.
// in_use: it was measured on the live picture, so it is that of the objective in use, and chosen.
// lasting: the name of the camera whose snap it was measured in, as above; empty: unknown.
void add_magnification(const MagnEntry&, bool in_use, const QString& lasting = {});
// For lists. One that was measured with another camera than this names it: there it may be false. One of this camera
// does so beside one of the same name whose camera is unknown.
QString magnification_title(const MagnEntry&, const QString& model);

std::vector<uint8_t> magn_write(const std::vector<MagnEntry>&, int index);
// false: another size or digest; table and index stay as they were. Entries without a name or a usable value are left
// out, the index follows its entry. The file has no room for the cameras.
bool magn_read(std::span<const uint8_t> file, std::vector<MagnEntry>&, int& index);

// For others, who don't know the cameras: each name tells its own, as far as there is room.
std::vector<uint8_t> magn_export(std::vector<MagnEntry> table);
// Gives what was exported here its own name and camera back.
bool magn_import(std::span<const uint8_t> file, std::vector<MagnEntry>& table);

void magn_load();  // from the user's file, which each change goes into from then on. A damaged one is set aside and
                   // told
