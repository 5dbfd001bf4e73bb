#include "app/instance.h"

#include <QDataStream>
#include <QLocalServer>
#include <QLocalSocket>
#include <QTimer>
#include <unistd.h>

#include "platform/md5.h"

namespace {
constexpr int kWait = 3000;
constexpr qsizetype kLongestPath = 1 << 16;
}  // namespace

Instance::Instance(const QString& settings_file) {
  if (settings_file == ":memory:") return;
  const std::string file = settings_file.toStdString();
  name_ = QString("ortelan-%1-%2").arg(getuid()).arg(QString::fromStdString(
      platform::hex(platform::md5({reinterpret_cast<const uint8_t*>(file.data()), file.size()})).substr(0, 16)));
}

bool Instance::hand_over(const QString& path) {
  if (name_.isEmpty()) return false;
  QLocalSocket socket;
  socket.connectToServer(name_);
  if (!socket.waitForConnected(kWait)) return false;
  socket.write(path.toUtf8() + '\n');
  // The answer says that somebody really reads: a socket may be left over, or its program may hang.
  return socket.waitForBytesWritten(kWait) && socket.waitForReadyRead(kWait) && socket.read(1) == "+";
}

void Instance::listen(std::function<void(const QString&)> opened) {
  if (name_.isEmpty()) return;
  server_ = new QLocalServer(this);
  server_->setSocketOptions(QLocalServer::UserAccessOption);
  if (!server_->listen(name_)) {
    QLocalServer::removeServer(name_);  // left over from a crash
    server_->listen(name_);
  }
  connect(server_, &QLocalServer::newConnection, this, [this, opened] {
    while (QLocalSocket* socket = server_->nextPendingConnection()) {
      connect(socket, &QLocalSocket::disconnected, socket, &QObject::deleteLater);
      QTimer::singleShot(kWait, socket, &QObject::deleteLater);
      connect(socket, &QLocalSocket::readyRead, this, [socket, opened] {
        if (!socket->canReadLine()) {
          if (socket->bytesAvailable() > kLongestPath) socket->abort();
          return;
        }
        const QString path = QString::fromUtf8(socket->readLine()).chopped(1);
        socket->write("+");
        socket->flush();
        // Outside this handler: opening may show a message box.
        QTimer::singleShot(0, [opened, path] { opened(path); });
      });
    }
  });
}
