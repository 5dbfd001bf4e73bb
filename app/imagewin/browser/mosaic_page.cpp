#include "app/imagewin/browser/mosaic_page.h"

#include <QBuffer>
#include <QCheckBox>
#include <QComboBox>
#include <QFormLayout>
#include <QPainter>
#include <QPdfWriter>
#include <QPrintDialog>
#include <QPrinter>
#include <QSpinBox>
#include <QToolButton>
#include <algorithm>
#include <cmath>

#include "app/base/app_state.h"
#include "app/imagewin/browser/exhibit_view.h"
#include "app/imagewin/browser/small_picture.h"
#include "app/imagewin/print_view.h"
#include "lintavo/lintavo.h"
#include "platform/file.h"
#include "ui/ask.h"
#include "ui/icons.h"
#include "ui/modal.h"
#include "ui/wait_cursor.h"

namespace {

constexpr double kGap = 5, kCaption = 5;  // mm
// Pages are laid out in units of 1/96 inch, so that fonts have the size that they have on a screen.
constexpr double kUnits = 96, kPerMm = kUnits / 25.4;
constexpr int kPrintedDots = 300;  // to the inch; pictures with more are made smaller, or a page takes 100 MB
constexpr int kSeenPixels = 480;   // of a picture's longer side in the preview
constexpr QPageSize::PageSizeId kPapers[] = {QPageSize::A3,     QPageSize::A4,    QPageSize::A5,
                                             QPageSize::Letter, QPageSize::Legal, QPageSize::Tabloid};

}  // namespace

std::vector<QRectF> mosaic_cells(QSizeF paper, const MosaicLayout& layout) {
  const double width = (paper.width() - 2 * layout.margin - kGap * (layout.columns - 1)) / layout.columns;
  const double height = (paper.height() - 2 * layout.margin - kGap * (layout.rows - 1)) / layout.rows;
  std::vector<QRectF> cells;
  for (int i = 0; i < layout.per_page(); ++i) {
    const int column = i % layout.columns, row = i / layout.columns;
    cells.emplace_back(layout.margin + column * (width + kGap), layout.margin + row * (height + kGap), width, height);
  }
  return cells;
}

// One page as it will be printed.
class CMosaicDlg::Preview : public QWidget {
 public:
  explicit Preview(CMosaicDlg* dialog) : QWidget(dialog), dialog_(dialog) {}
  QSize sizeHint() const override { return {460, 600}; }
  QSize minimumSizeHint() const override { return {240, 240}; }

 protected:
  void paintEvent(QPaintEvent*) override {
    constexpr int edge = 8;
    const QPageLayout layout = dialog_->page_layout();
    const QSizeF paper = layout.fullRect(QPageLayout::Inch).size() * kUnits;
    const double scale = std::min((width() - 2 * edge) / paper.width(), (height() - 2 * edge) / paper.height());
    QPainter painter(this);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.translate((width() - paper.width() * scale) / 2, (height() - paper.height() * scale) / 2);
    painter.scale(scale, scale);
    painter.fillRect(QRectF(QPointF(3, 3) / scale, paper), QColor(0, 0, 0, 60));
    painter.fillRect(QRectF(QPointF(), paper), Qt::white);
    dialog_->paint_page(painter, layout, dialog_->page_, true);
  }

 private:
  CMosaicDlg* dialog_;
};

CMosaicDlg::CMosaicDlg(QWidget* parent, const std::vector<CScopeView*>& views)
    : Named(parent), printer_(std::make_unique<QPrinter>(QPrinter::HighResolution)) {
  load_printer(*printer_);
  for (CScopeView* view : views) pictures_.push_back({view, {}});

  preview_ = new Preview(this);
  place_ = new QLabel(this);
  place_->setAlignment(Qt::AlignCenter);
  const auto step = [this](int id, const char* icon, int by) {
    auto* const button = add<QToolButton>(id);
    button->setIcon(ui::icon(icon));
    button->setAutoRaise(true);
    connect(button, &QToolButton::clicked, this, [this, by] { show_page(page_ + by); });
    return button;
  };
  auto* const pager = new QHBoxLayout;
  pager->addStretch();
  pager->addWidget(step(kBack, "previous", -1));
  pager->addWidget(place_);
  pager->addWidget(step(kNext, "next", 1));
  pager->addStretch();
  auto* const left = new QVBoxLayout;
  left->addWidget(preview_, 1);
  left->addLayout(pager);

  auto* const right = new QFormLayout;
  const auto number = [&](int id, int from, int to, int value) {
    auto* const box = add<QSpinBox>(id);
    box->setRange(from, to);
    box->setValue(value);
    connect(box, &QSpinBox::valueChanged, this, &CMosaicDlg::read_choices);
    right->addRow(label(id), box);
    return box;
  };
  const auto list = [&](int id) {
    auto* const box = add<QComboBox>(id);
    right->addRow(label(id), box);
    return box;
  };
  const auto check = [&](int id, const char* stored) {
    auto* const box = add<QCheckBox>(id);
    box->setChecked(read_flag("PrintPage", stored, true));
    connect(box, &QCheckBox::toggled, this, &CMosaicDlg::read_choices);
    right->addRow(box);
  };
  number(kColumns, 1, 6, read_setting("PrintPage", "MosaicColumns", 2, 1, 6));
  number(kRows, 1, 8, read_setting("PrintPage", "MosaicRows", 3, 1, 8));
  auto* const paper = list(kPaper);
  auto* const orientation = list(kLandscape);
  number(kMargin, 0, 50, print_options().margin)->setSuffix(" mm");
  check(kCaptions, "MosaicCaptions");
  check(kMeasurements, "MosaicMeasurements");

  auto* const top = new QHBoxLayout;
  top->addLayout(left, 1);
  top->addSpacing(8);
  top->addLayout(right);
  auto* const rows = new QVBoxLayout(this);
  rows->addLayout(top, 1);
  QDialogButtonBox* const buttons = add_buttons(QDialogButtonBox::Close);
  buttons->addButton(add<QPushButton>(kPrint), QDialogButtonBox::ActionRole);
  buttons->addButton(add<QPushButton>(kSave), QDialogButtonBox::ActionRole);
  connect(at<QPushButton>(kPrint), &QPushButton::clicked, this, &CMosaicDlg::print);
  connect(at<QPushButton>(kSave), &QPushButton::clicked, this, &CMosaicDlg::save);
  rows->addWidget(buttons);
  localise("IDD_MOSAIC");
  printer_->setDocName(windowTitle());

  for (const QPageSize::PageSizeId id : kPapers) paper->addItem(QPageSize::name(id), id);
  const QPageSize now = printer_->pageLayout().pageSize();
  if (paper->findData(now.id()) < 0) paper->addItem(now.name(), now.id());
  paper->setCurrentIndex(paper->findData(now.id()));
  orientation->addItems({lintavo_string("ids_portrait"), lintavo_string("ids_landscape")});
  orientation->setCurrentIndex(printer_->pageLayout().orientation() == QPageLayout::Landscape);
  connect(paper, &QComboBox::currentIndexChanged, this, &CMosaicDlg::read_choices);
  connect(orientation, &QComboBox::currentIndexChanged, this, &CMosaicDlg::read_choices);
  read_choices();
}

CMosaicDlg::~CMosaicDlg() = default;

void CMosaicDlg::read_choices() {
  layout_ = {.columns = at<QSpinBox>(kColumns)->value(),
             .rows = at<QSpinBox>(kRows)->value(),
             .margin = at<QSpinBox>(kMargin)->value(),
             .captions = at<QCheckBox>(kCaptions)->isChecked(),
             .measurements = at<QCheckBox>(kMeasurements)->isChecked()};
  const auto paper = static_cast<QPageSize::PageSizeId>(at<QComboBox>(kPaper)->currentData().toInt());
  if (paper != printer_->pageLayout().pageSize().id()) printer_->setPageSize(QPageSize(paper));
  printer_->setPageOrientation(at<QComboBox>(kLandscape)->currentIndex() == 1 ? QPageLayout::Landscape
                                                                              : QPageLayout::Portrait);
  show_page(page_);
}

void CMosaicDlg::keep_choices() {
  const platform::SettingsBatch batch;
  write_setting("PrintPage", "MosaicColumns", layout_.columns);
  write_setting("PrintPage", "MosaicRows", layout_.rows);
  write_setting("PrintPage", "MosaicCaptions", layout_.captions);
  write_setting("PrintPage", "MosaicMeasurements", layout_.measurements);
  write_setting("PrintPage", "Margin", layout_.margin);
  store_printer(*printer_);
}

int CMosaicDlg::pages() const {
  return std::max(1, (static_cast<int>(pictures_.size()) + layout_.per_page() - 1) / layout_.per_page());
}

void CMosaicDlg::show_page(int page) {
  page_ = std::clamp(page, 0, pages() - 1);
  at<QToolButton>(kBack)->setEnabled(page_ > 0);
  at<QToolButton>(kNext)->setEnabled(page_ + 1 < pages());
  place_->setText(format_text("%d / %d", page_ + 1, pages()));
  preview_->update();
}

QPageLayout CMosaicDlg::page_layout() const {
  QPageLayout layout = printer_->pageLayout();
  layout.setMode(QPageLayout::FullPageMode);
  return layout;
}

bool CMosaicDlg::paint_page(QPainter& painter, const QPageLayout& paper, int page, bool preview) {
  MosaicLayout layout = layout_;
  // Some printers reach less of the paper than the user's margin leaves.
  QPageLayout millimetres = paper;
  millimetres.setUnits(QPageLayout::Millimeter);
  const QMarginsF least = millimetres.minimumMargins();
  layout.margin = std::max(
      layout.margin, static_cast<int>(std::ceil(std::max({least.left(), least.top(), least.right(), least.bottom()}))));
  const std::vector<QRectF> cells = mosaic_cells(paper.fullRect(QPageLayout::Millimeter).size(), layout);
  QFont font("DejaVu Sans");
  font.setPixelSize(11);
  painter.setFont(font);
  bool complete = true;
  for (size_t i = 0; i < cells.size(); ++i) {
    const size_t index = static_cast<size_t>(page) * cells.size() + i;
    if (index >= pictures_.size() || !pictures_[index].view) continue;
    QRectF room(cells[i].topLeft() * kPerMm, cells[i].size() * kPerMm);
    if (layout.captions) {
      const QRectF line(room.left(), room.bottom() - kCaption * kPerMm, room.width(), kCaption * kPerMm);
      room.setBottom(line.top());
      painter.setPen(Qt::black);
      painter.drawText(line, Qt::AlignCenter | Qt::TextSingleLine,
                       QFontMetrics(font).elidedText(pictures_[index].view->title(), Qt::ElideMiddle,
                                                     static_cast<int>(line.width())));
    }
    complete &= draw_picture(painter, pictures_[index], room, preview);
  }
  return complete;
}

bool CMosaicDlg::draw_picture(QPainter& painter, Picture& picture, const QRectF& room, bool preview) {
  if (room.width() < 1 || room.height() < 1) return true;
  std::optional<QImage>& seen = picture.seen[layout_.measurements];
  QImage shown;
  if (preview && seen) {
    shown = *seen;
  } else {
    const PackedDib image = layout_.measurements ? picture.view->export_image() : picture.view->image();
    if (!image) return false;
    shown = small_picture(image, preview ? QSizeF(kSeenPixels, kSeenPixels) : room.size() / kUnits * kPrintedDots);
    if (preview) seen = shown;
  }
  if (shown.isNull()) return false;
  const QSizeF size = QSizeF(shown.size()).scaled(room.size(), Qt::KeepAspectRatio);
  painter.drawImage(QRectF(room.center() - QPointF(size.width(), size.height()) / 2, size), shown);
  return true;
}

bool CMosaicDlg::print_pages(QPagedPaintDevice& device) {
  const ui::WaitCursor wait;
  QPageLayout layout = device.pageLayout();
  layout.setMode(QPageLayout::FullPageMode);
  device.setPageLayout(layout);
  QPainter painter;
  if (!painter.begin(&device)) return false;
  painter.setRenderHint(QPainter::SmoothPixmapTransform);
  painter.scale(device.logicalDpiX() / kUnits, device.logicalDpiY() / kUnits);
  for (int page = 0; page < pages(); ++page) {
    if ((page > 0 && !device.newPage()) || !paint_page(painter, layout, page, false)) return false;
  }
  return painter.end();
}

void CMosaicDlg::print() {
  if (ui::Modal<QPrintDialog>(printer_.get(), this).run() != QDialog::Accepted) return;
  keep_choices();
  if (!print_pages(*printer_)) {
    ui::ask(this, lintavo_string("ids_print_failed"), ui::Ask::Error);
  } else {
    accept();
  }
}

void CMosaicDlg::save() {
  const ui::FileAnswer answer =
      ui::choose_file(this, {.kind = ui::FileQuestion::Save, .filter = "PDF|*.pdf||", .start = windowTitle() + ".pdf"});
  if (!answer) return;
  keep_choices();
  QBuffer file;
  file.open(QIODevice::WriteOnly);
  bool saved;
  {
    QPdfWriter writer(&file);
    writer.setTitle(windowTitle());
    writer.setCreator(g_app_name);
    writer.setResolution(kPrintedDots);
    writer.setPageLayout(page_layout());
    saved = print_pages(writer);
  }
  std::string error = lintavo_string("ids_memory").toStdString();
  const QByteArray& bytes = file.buffer();
  saved = saved &&
          platform::write_file(answer.path().toStdString(),
                               {reinterpret_cast<const uint8_t*>(bytes.constData()), static_cast<size_t>(bytes.size())},
                               &error);
  if (saved) return accept();
  ui::ask(this, format_text(lintavo_string("ids_savefilefail1"), answer.path(), error), ui::Ask::Error);
}

void open_mosaic_page() {
  const CExhibitView* const gallery = CExhibitView::current();
  const std::vector<CScopeView*> views = gallery ? gallery->chosen() : image_views();
  // No preview or half-drawn shape may get onto the paper.
  for (CScopeView* view : views) {
    if (!view->finish_parts()) return;
  }
  ui::Modal<CMosaicDlg>(shell().window(), views).run();
}
