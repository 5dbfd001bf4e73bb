// One running program for each settings file and display: a second start hands its paths over and ends.
#pragma once
#include <QObject>
#include <QString>
#include <QStringList>
#include <functional>

class QLocalServer;

class Instance : public QObject {
 public:
  // settings_file ":memory:": always the first one, and nobody can reach it.
  explicit Instance(const QString& settings_file);
  ~Instance() override;

  // True: another program runs, or is about to, and has taken the paths (or none: it only comes to the front).
  // False: this is the first one, or the other doesn't answer for `patience` milliseconds. From then on it is
  // reachable.
  bool hand_over(const QStringList& paths, int patience = 10000);
  // `opened` runs for every later start, with its paths, and at once for those that came meanwhile.
  void listen(std::function<void(const QStringList&)> opened);
  // The windows have gone. What starts now waits for the end of this program, and opens its own when that takes long.
  void leave();

 private:
  bool send(const QStringList& paths, int patience);
  void take_connections();

  QString name_;   // of the socket; empty: none
  int lock_ = -1;  // held as long as the first program lives, however it ends
  QLocalServer* server_ = nullptr;
  std::function<void(const QStringList&)> opened_;
  QList<QStringList> waiting_;
};
