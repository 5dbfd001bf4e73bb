#include "app/process/combine/stitch_video_page.h"

#include <QGridLayout>
#include <QHBoxLayout>
#include <QKeyEvent>
#include <QListWidget>
#include <QPainter>
#include <QStyledItemDelegate>

#include "app/imagewin/browser/small_picture.h"
#include "platform/math.h"

namespace {

constexpr int kListWidth = 170, kMargin = 2;

// Paints a frame as wide as the list, in the frame's own proportions.
class FrameDelegate : public QStyledItemDelegate {
 public:
  explicit FrameDelegate(QListWidget* list) : QStyledItemDelegate(list), list_(list) {}

  QSize sizeHint(const QStyleOptionViewItem&, const QModelIndex& index) const override {
    const QSize size = picture(index).size().expandedTo({1, 1});
    const int width = list_->viewport()->width();
    return {width, mul_div(width - 2 * kMargin, size.height(), size.width()) + 2 * kMargin};
  }
  void paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const override {
    painter->fillRect(option.rect,
                      option.state & QStyle::State_Selected ? option.palette.highlight() : option.palette.base());
    painter->setRenderHint(QPainter::SmoothPixmapTransform);
    painter->drawImage(option.rect.adjusted(kMargin, kMargin, -kMargin, -kMargin), picture(index));
  }

 private:
  static QImage picture(const QModelIndex& index) { return index.data(Qt::UserRole).value<QImage>(); }
  const QListWidget* const list_;
};

}  // namespace

CStitchvideoPage::CStitchvideoPage(ImageList& frames) : LivePage(frames, LiveArea::Whole, "snap", "reset") {
  list_ = add<QListWidget>("frames");
  list_->setItemDelegate(new FrameDelegate(list_));
  list_->setFixedWidth(kListWidth);
  list_->setMinimumHeight(280);
  list_->setResizeMode(QListView::Adjust);
  list_->setVerticalScrollMode(QAbstractItemView::ScrollPerPixel);
  // The scroll bar is always shown: if it appeared later, all frames would change their size.
  list_->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn);
  list_->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  list_->installEventFilter(this);

  auto* const row = new QHBoxLayout(this);
  row->addLayout(controls(), 1);
  row->addWidget(list_);
  localise("IDD_STITCHVIDEO");
  for (const ImageListEntry& frame : frames_) show_frame(frame.image);
}

bool CStitchvideoPage::eventFilter(QObject*, QEvent* event) {
  if (event->type() != QEvent::KeyPress || static_cast<QKeyEvent*>(event)->key() != Qt::Key_Delete) return false;
  if (const int row = list_->currentRow(); row >= 0) {
    frames_.erase(frames_.begin() + row);
    delete list_->takeItem(row);
    UpdateControls();
  }
  return false;
}

void CStitchvideoPage::add_frame(ImageListEntry frame) {
  show_frame(frames_.emplace_back(std::move(frame)).image);
  list_->scrollToBottom();
}

void CStitchvideoPage::clear_frames() {
  frames_.clear();
  list_->clear();
}

void CStitchvideoPage::show_frame(const PackedDib& frame) {
  auto* const item = new QListWidgetItem;
  item->setData(Qt::UserRole, small_picture(frame, QSizeF(kListWidth, 4 * kListWidth) * devicePixelRatioF()));
  list_->addItem(item);
}
