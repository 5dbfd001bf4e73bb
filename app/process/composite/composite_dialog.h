// Lays up to eight grey images over each other, each in the colour of its dye. The dialog is modeless, and deletes
// itself when it is closed.
#pragma once
#include <QPointer>
#include <array>
#include <optional>
#include <vector>

#include "app/process/composite/composite.h"
#include "app/process/composite/result_window.h"
#include "ui/form.h"

class CExtraColorButton;
class QComboBox;
class QListWidget;
class QRadioButton;
class QSlider;

// Returns whether this view can be a source: an image window whose image has 24 bits, or has 8 bits and shows only
// greys or shades of one colour.
bool is_composite_source(const CScopeView&);

class CDialogColorComposite : public ui::Dialog {
 public:
  // Offers all images that have the same size as this view when the dialog opens. Until it is closed, their windows can
  // be edited, but not closed.
  CDialogColorComposite(QWidget* main_frame, const CScopeView&);
  void done(int result) override;

 private:
  static constexpr int kMostChannels = 8;

  struct CompositeSource {
    QPointer<CScopeView> view;
    QString name;
    PackedDib image;  // taken from the view at the start, and again by Add if the view's size still fits
    // The channel that Add has made from `image`, or nothing if the composite doesn't use this source.
    std::optional<CompositeChannel> channel;
    bool visible = true;
  };
  struct ToneSlider {
    int CompositeTone::*field;
    QSlider* slider;
    QLabel* value;
  };

  QLayout* make_lists();
  QWidget* make_shift_pad();
  QWidget* make_tone_sliders();

  void fill_lists(int source_row, int channel_row);
  void update_controls();
  CompositeSource* source_in_row(int channel_row);  // returns null if there is no such row
  int selected_row() const;                         // returns -1 if no row is selected
  CompositeSource* selected_source();
  CompositeAdjustment* adjusted();  // returns the adjustment that the Adjust controls change, or null if there is none
  std::vector<CompositeChannel> visible_channels() const;
  // Returns null after a failure; then the user has been told.
  PackedDib Render(const std::vector<CompositeChannel>&, const CompositeAdjustment& whole);
  void changed();

  std::optional<ColorRef> choose_colour(const CompositeSource&);
  void on_add();
  void on_delete();
  void on_set_colour();
  void on_background();
  void on_best_fit();
  void on_new();

  const QSize size_;
  std::vector<CompositeSource> sources_;  // source_, channels_ and background_ hold indexes into this list
  CompositeAdjustment whole_;
  CompositeResult result_;

  QComboBox *source_, *background_;
  QListWidget* channels_;
  std::array<CExtraColorButton*, kMostChannels> swatches_;
  QPushButton *add_, *delete_, *set_colour_, *new_;
  QRadioButton *all_, *selected_;
  QWidget *shift_pad_, *tone_sliders_;
  QLabel *shift_x_, *shift_y_;
  std::vector<ToneSlider> tones_;
};
