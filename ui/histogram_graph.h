// A histogram of 256 bins with two level markers that the user drags.
#pragma once
#include <QWidget>
#include <array>
#include <cstdint>
#include <utility>

namespace ui {

// The owner of the levels that the graph's markers show and change. Arrays have an element for each channel: 0 blue, 1
// green, 2 red, 3 grey. Values are 0 to 255.
class IHistogramGraph {
 public:
  virtual ~IHistogramGraph() = default;
  virtual int GetLevelRange(uint16_t low[4], uint16_t high[4]) = 0;  // returns 0 if there are no levels now
  // Sets the levels after a drag; returns 0 if that isn't possible.
  virtual int SetLevelRange(const uint16_t low[4], const uint16_t high[4]) = 0;
};

class CHistogramGraph : public QWidget {
  Q_OBJECT
 public:
  explicit CHistogramGraph(IHistogramGraph* owner, QWidget* parent = nullptr);  // the owner must outlive the graph

  // Call update() after you have changed these members.
  int channel = 4;  // the chosen channel: 0 blue, 1 green, 2 red, 3 grey, or 4 for all three colours
  // Whether the picture is grey. Then only channel 3 has markers to drag, otherwise all channels but 3.
  bool mono = false;
  bool enabled = false;   // whether there is data; without data, the graph shows neither curves nor markers
  bool show_all = false;  // shows the three colour curves also while one channel is chosen
  bool linear = true;     // whether the scale of the counts is linear; if not, it is logarithmic

  // Takes grey, red, green and blue, 256 bins each, and repaints the graph.
  void SetHistogram(const float source[1024]);

  QSize sizeHint() const override { return {256, 120}; }
  QSize minimumSizeHint() const override { return {64, 48}; }

 protected:
  void paintEvent(QPaintEvent*) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
  void changeEvent(QEvent* event) override;

 private:
  enum Marker { None, Low, High };
  void measure_labels();
  Marker marker_at(QPoint position) const;
  bool can_drag() const { return mono == (channel == 3); }
  bool draw_curve(QPainter& painter, int storage, const QColor& color, int height) const;
  void draw_scale(QPainter& painter, int plot_height) const;
  std::pair<int, int> marker_places(int low, int high) const;
  int x_of(int level) const;
  int level_at(int x) const;

  IHistogramGraph* const owner_;
  std::array<std::array<float, 256>, 4> histograms_{};  // in the order grey, red, green, blue, unlike `channel`
  Marker dragging_ = None;
  int drag_x_ = 0;
  QFont label_font_;
  int label_band_ = 0;
};

}  // namespace ui
