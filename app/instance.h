// One running program for each settings file: a second start hands its path over and ends.
#pragma once
#include <QObject>
#include <QString>
#include <functional>

class QLocalServer;

class Instance : public QObject {
 public:
  // settings_file ":memory:": always the first one, and nobody can reach it.
  explicit Instance(const QString& settings_file);
  // True: another program runs and has taken the path (or an empty one: it only comes to the front).
  bool hand_over(const QString& path);
  // Becomes the first one. `opened` runs for every later start, with its path or an empty text.
  void listen(std::function<void(const QString&)> opened);

 private:
  QString name_;
  QLocalServer* server_ = nullptr;
};
