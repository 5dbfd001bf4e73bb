// The main function of test programs with windows, which need no display. It keeps their settings in memory and their
// network traffic on loopback.
#include <gmock/gmock.h>

#include <QApplication>
#include <QLocale>
#include <clocale>
#include <cstdlib>

#include "platform/testing/sanitizers.h"

int main(int argc, char** argv) {
  setenv("PLATFORM_SETTINGS", ":memory:", 1);
  setenv("QUORLAN_LOCAL_IPV4", "127.0.0.1", 1);
  setenv("LC_ALL", "C.UTF-8", 0);
  if (!getenv("TEST_WITH_DISPLAY")) setenv("QT_QPA_PLATFORM", "offscreen", 1);
  testing::InitGoogleMock(&argc, argv);
  QApplication app(argc, argv);
  setlocale(LC_NUMERIC, "C");
  QLocale::setDefault(QLocale::c());
  return RUN_ALL_TESTS();
}
