#include "app/instance.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>
#include <QDataStream>
#include <QDeadlineTimer>
#include <QFileInfo>
#include <QLocalServer>
#include <QLocalSocket>
#include <QRegularExpression>
#include <QStandardPaths>
#include <QThread>
#include <QTimer>

#include "platform/md5.h"

namespace {
constexpr int kWait = 3000;  // time limit in milliseconds for a later instance of the program to hand over its paths
constexpr qint64 kMostBytes = 16 << 20;  // limit for the paths that one start sends, in bytes

// Returns the display that shows the windows. An X display's screen number is left out: ":0" and ":0.0" are the same
// desktop.
QString display() {
  const QString wayland = qEnvironmentVariable("WAYLAND_DISPLAY");
  return wayland.isEmpty() ? qEnvironmentVariable("DISPLAY").remove(QRegularExpression("\\.\\d+$")) : wayland;
}
}  // namespace

Instance::Instance(const QString& settings_file) {
  // Through the socket, later starts of the program hand over the paths of the files to open. It is in a folder that
  // only this user can write to: in a shared folder, another user could create a socket of the same name first, and
  // receive the paths.
  const QString folder = QStandardPaths::writableLocation(QStandardPaths::RuntimeLocation);
  if (settings_file == ":memory:" || folder.isEmpty()) return;
  const std::string file = (QFileInfo(settings_file).absoluteFilePath() + display()).toStdString();
  const auto digest = platform::md5({reinterpret_cast<const uint8_t*>(file.data()), file.size()});
  name_ = folder + "/ortelan-" + QString::fromStdString(platform::hex(digest).substr(0, 16));
  lock_ = open((name_ + ".lock").toLocal8Bit().constData(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
  if (lock_ < 0) name_.clear();
}

Instance::~Instance() {
  if (lock_ >= 0) close(lock_);
}

bool Instance::hand_over(const QStringList& paths, int patience) {
  if (name_.isEmpty()) return false;
  const QDeadlineTimer end(patience);
  while (flock(lock_, LOCK_EX | LOCK_NB) != 0) {
    // Another instance of the program holds the lock. If it doesn't take the paths, it may have only just started, or
    // be about to end, so the loop tries again.
    if (send(paths, static_cast<int>(end.remainingTime()))) return true;
    if (end.hasExpired()) {
      name_.clear();  // the other program hangs, so this one runs, too, and doesn't try to reach it again
      return false;
    }
    QThread::msleep(20);
  }
  QLocalServer::removeServer(name_);  // the socket may be left over from a crash
  server_ = new QLocalServer(this);
  server_->setSocketOptions(QLocalServer::UserAccessOption);
  connect(server_, &QLocalServer::newConnection, this, &Instance::take_connections);
  server_->listen(name_);
  return false;
}

bool Instance::send(const QStringList& paths, int patience) {
  QLocalSocket socket;
  socket.connectToServer(name_);
  if (!socket.waitForConnected(patience)) return false;
  QDataStream out(&socket);
  out << paths;
  // The answer "+" shows that the other program has read the paths. The answer may already be here when the last byte
  // has been sent; then there is nothing to wait for.
  return (socket.bytesToWrite() == 0 || socket.waitForBytesWritten(patience)) &&
         (socket.bytesAvailable() > 0 || socket.waitForReadyRead(patience)) && socket.read(1) == "+";
}

void Instance::take_connections() {
  while (QLocalSocket* const socket = server_->nextPendingConnection()) {
    connect(socket, &QLocalSocket::disconnected, socket, &QObject::deleteLater);
    QTimer::singleShot(kWait, socket, &QObject::deleteLater);
    const auto read = [this, socket] {
      QDataStream in(socket);
      QStringList paths;
      in.startTransaction();
      in >> paths;
      if (!in.commitTransaction()) {  // the rest of the message is still to come
        if (socket->bytesAvailable() > kMostBytes) socket->abort();
        return;
      }
      socket->write("+");
      socket->flush();
      waiting_ << paths;
      if (opened_) listen(opened_);
    };
    connect(socket, &QLocalSocket::readyRead, this, read);
    if (socket->bytesAvailable()) read();
  }
}

void Instance::leave() {
  if (server_) server_->close();
}

void Instance::listen(std::function<void(const QStringList&)> opened) {
  opened_ = std::move(opened);
  // `opened_` is called from the event loop, since opening a file may show a message box.
  for (const QStringList& paths : std::exchange(waiting_, {})) {
    QTimer::singleShot(0, this, [this, paths] { opened_(paths); });
  }
}
