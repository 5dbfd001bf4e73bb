// Allows one running program for each settings file and display. A second start hands the paths of the files to open to
// the first, and ends.
#pragma once
#include <QObject>
#include <QString>
#include <QStringList>
#include <functional>

class QLocalServer;

class Instance : public QObject {
 public:
  // If settings_file is ":memory:", this program always counts as the first one that runs, and programs that are
  // started later can't reach it.
  explicit Instance(const QString& settings_file);
  ~Instance() override;

  // Returns true if another program runs and has taken the paths. Without paths, the other program only comes to the
  // front. Returns false if this program is the first one; from now on, later starts can reach it. Also returns false
  // if the other program hasn't answered for `patience` milliseconds.
  bool hand_over(const QStringList& paths, int patience = 10000);
  // Calls `opened` with the paths of every later start, and soon also with the paths that came before this call.
  void listen(std::function<void(const QStringList&)> opened);
  // Call this when the windows are gone. From then on, a new start can't hand over its paths: it waits until this
  // program has ended, for `patience` milliseconds at most, and then opens its files itself.
  void leave();

 private:
  bool send(const QStringList& paths, int patience);
  void take_connections();

  QString name_;   // name of the socket, or empty if there is none
  int lock_ = -1;  // descriptor of the lock file, which the system unlocks when this program ends, even by a crash
  QLocalServer* server_ = nullptr;
  std::function<void(const QStringList&)> opened_;
  QList<QStringList> waiting_;
};
