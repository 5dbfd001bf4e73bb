// The mosaic page prints open images side by side.
#pragma once
#include <QImage>
#include <QPageLayout>
#include <QPointer>
#include <QRectF>
#include <memory>
#include <vector>

#include "app/imagewin/scope_view.h"
#include "ui/form.h"

class QCheckBox;
class QComboBox;
class QPagedPaintDevice;
class QPainter;
class QPrinter;
class QSpinBox;
class QToolButton;

struct MosaicLayout {
  int columns = 2, rows = 3;
  int margin = 10;  // margin of the page in mm
  bool captions = true, measurements = true;
  int per_page() const { return columns * rows; }
};

// Returns the place of each picture with its caption, row by row, in mm from the paper's top-left corner.
std::vector<QRectF> mosaic_cells(QSizeF paper, const MosaicLayout&);

class CMosaicDlg : public ui::Dialog {
  Q_OBJECT
 public:
  // Windows may be closed while the dialog is open; their places stay empty then.
  CMosaicDlg(QWidget* parent, const std::vector<CScopeView*>& views);
  ~CMosaicDlg() override;

  int pages() const;
  // Prints all pages; returns false if there is no memory or the device can't be painted on.
  bool print_pages(QPagedPaintDevice&);

 private:
  class Preview;
  struct Picture {
    QPointer<CScopeView> view;
    QImage seen;  // small copy of the image, for the preview
  };
  QPageLayout page_layout() const;
  bool paint_page(QPainter&, const QPageLayout&, int page, bool preview);
  bool draw_picture(QPainter&, Picture&, const QRectF& room, bool preview);
  void read_choices();
  void keep_choices();
  void show_page(int page);
  void print_on(QPrinter&);
  void print();
  void save();

  MosaicLayout layout_;
  std::vector<Picture> pictures_;
  std::unique_ptr<QPrinter> printer_;
  Preview* preview_;
  QLabel* place_;
  QToolButton *back_, *next_;
  QSpinBox *columns_, *rows_, *margin_;
  QComboBox *paper_, *orientation_;
  QCheckBox *captions_, *measurements_;
  int page_ = 0;
};

void open_mosaic_page();  // opens the page with the images that are chosen in the gallery, or else with all open images
