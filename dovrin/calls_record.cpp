// The library's functions that record.
#include <QDateTime>
#include <QFileInfo>

#include "dovrin/session.h"
#include "lintavo/lintavo.h"
#include "ui/ask.h"

using dovrin::Session;
using dovrin::session;

bool dovrin_start_capture_micro(DovrinHandle h, const QString& folder, QWidget* parent) {
  if (!session(h)) return false;
  const QString last = dovrin_filepath(h), name = QDateTime::currentDateTime().toString("yyyyMMddHHmmss") + ".avi";
  const ui::FileAnswer answer =
      ui::choose_file(parent, {.kind = ui::FileQuestion::Save,
                               .filter = lintavo_string("ids_dovrin_recordfiles"),
                               .start = (last.isEmpty() ? folder : QFileInfo(last).path()) + '/' + name});
  QString error;
  Session* const s = session(h);  // the camera may have been pulled out meanwhile
  if (!s || !answer) return false;
  if (s->record(answer.path(), 0, 0, error)) return true;
  ui::ask(parent, format_text(lintavo_string("ids_dovrin_recordfail"), answer.path(), error), ui::Ask::Error);
  return false;
}
bool dovrin_start_capture_astro(DovrinHandle h, const QString& path, uint32_t seconds, uint32_t frames,
                                QString& error) {
  Session* const s = session(h);
  return s && s->record(path, seconds, frames, error);
}
void dovrin_stop_capture(DovrinHandle h) {
  if (Session* const s = session(h)) s->stop_recorder(s->recorder);
}
QString dovrin_filepath(DovrinHandle h) {
  Session* const s = session(h);
  return s ? QString::fromStdString(s->recorder.plan().target) : QString();
}
uint64_t dovrin_filesize(DovrinHandle h) {
  Session* const s = session(h);
  return s ? s->recorder.bytes() / 1024 : 0;
}
uint64_t dovrin_lcapstarttime(DovrinHandle h) {
  Session* const s = session(h);
  return s ? s->recorder.started() : 0;
}
uint32_t dovrin_dwtimelimit(DovrinHandle h) {
  Session* const s = session(h);
  return s ? s->recorder.plan().seconds : 0;
}
uint32_t dovrin_dwframelimit(DovrinHandle h) {
  Session* const s = session(h);
  return s ? s->recorder.plan().frames : 0;
}
uint32_t dovrin_dwframecount(DovrinHandle h) {
  Session* const s = session(h);
  return s ? s->recorder.frames() : 0;
}
