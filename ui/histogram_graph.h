// A histogram of 256 bins with two level markers that the user drags.
#pragma once
#include <QWidget>
#include <array>
#include <cstdint>
#include <utility>

namespace ui {

// The owner of the levels. Arrays go by channel: 0 blue, 1 green, 2 red, 3 grey; values 0..255.
class IHistogramGraph {
 public:
  virtual ~IHistogramGraph() = default;
  virtual int GetLevelRange(uint16_t low[4], uint16_t high[4]) = 0;              // 0: there are none now
  virtual int SetLevelRange(const uint16_t low[4], const uint16_t high[4]) = 0;  // after a drag; 0: failed
};

class CHistogramGraph : public QWidget {
  Q_OBJECT
 public:
  explicit CHistogramGraph(IHistogramGraph* owner, QWidget* parent = nullptr);  // the owner outlives the graph

  // Set these, then update().
  int channel = 4;        // as above; 4: all three colours
  bool mono = false;      // a grey picture: only channel 3 has markers to drag; else all but channel 3
  bool enabled = false;   // there is data: curves and markers are drawn and react
  bool show_all = false;  // the three colour curves, also while one channel is chosen
  bool linear = true;     // or logarithmic

  void SetHistogram(const float source[1024]);  // grey, red, green, blue, 256 bins each; repaints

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
  std::array<std::array<float, 256>, 4> histograms_{};  // grey, red, green, blue
  Marker dragging_ = None;
  int drag_x_ = 0;
  QFont label_font_;
  int label_band_ = 0;
};

}  // namespace ui
