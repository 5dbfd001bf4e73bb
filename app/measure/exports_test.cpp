// Reports and workbooks open in the user's programs.
#include <gtest/gtest.h>

#include <QDesktopServices>
#include <QFile>
#include <QUrl>

#include "app/base/units.h"
#include "app/imagewin/export_image.h"
#include "app/imagewin/testing_shell.h"
#include "app/measure/exports.h"
#include "app/measure/fake_host.h"
#include "app/measure/module.h"
#include "app/measure/settings.h"
#include "ui/ask.h"

using namespace measure;

namespace {

class Opened : public QObject {
  Q_OBJECT
 public:
  Opened() { QDesktopServices::setUrlHandler("file", this, "open"); }
  ~Opened() override {
    QDesktopServices::unsetUrlHandler("file");
    for (const QString& path : paths) QFile::remove(path);
  }
  QStringList paths;
 public slots:
  void open(const QUrl& url) { paths << url.toLocalFile(); }
};

}  // namespace

TEST(Exports, open_in_the_users_programs) {
  load_unit_file({});
  layer_module_init();
  save_export_options({.ShowDlg = false});
  ui::Answers answers;
  Opened opened;
  FakeShell shell(measure_module().parts);
  const auto open = [&](double calibration) {
    CScopeView& view =
        *shell.open_image({.image = PackedDib::create(60, 40, 24), .calibration = calibration, .zoom = {1, 1}});
    CLayerSet& set = view.part<LayersPart>()->set();
    set.EnsureLayer();
    auto line = make_shape(3, 3);
    line->StartAt({10, 10});
    line->AddCreatePoint({50, 10});
    set.AddShape(std::move(line));
    return &view;
  };
  CScopeView* const view = open(0);
  export_layers_html(nullptr);
  export_view_to_excel(*view);
  open(0);
  export_all_to_excel(nullptr);
  ASSERT_EQ(opened.paths.size(), 3);
  EXPECT_TRUE(opened.paths[0].endsWith(".html"));
  for (const QString& path : opened.paths) {
    EXPECT_GT(QFile(path).size(), 500);
    EXPECT_EQ(QFile::permissions(path) & (QFile::ReadGroup | QFile::ReadOther), QFile::Permissions());
  }
  EXPECT_TRUE(answers.asked.isEmpty());
  units().choose(3);
  open(1000);  // lengths and pixels don't go into one table
  export_all_to_excel(nullptr);
  EXPECT_EQ(answers.asked.size(), 1);
  EXPECT_EQ(opened.paths.size(), 3);
  units().choose(0);
  save_export_options({});
}

#include "exports_test.moc"
