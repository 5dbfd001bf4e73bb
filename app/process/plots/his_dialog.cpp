#include "app/process/plots/his_dialog.h"

#include <QComboBox>
#include <QGridLayout>
#include <QVBoxLayout>
#include <numeric>

#include "app/process/plots/his_graph.h"
#include "app/process/plots/ref_graph.h"
#include "lintavo/lintavo.h"

CHisDlg::CHisDlg(QWidget* parent, const PackedDib& image)
    : Named(parent), counts_(his_compute(image)), pixels_(int64_t{image.width()} * image.height()) {
  auto* const channel = add<QComboBox>("channel");
  for (const char* key : {"ids_pd_luminosity", "ids_red", "ids_green", "ids_blue"})
    channel->addItem(lintavo_string(key));
  auto* const top = new QHBoxLayout;
  top->addWidget(label(channel));
  top->addWidget(channel);
  top->addStretch();

  auto* const graph = add<CHisGraph>("graph");
  auto* const strip = add<CRefGraph>("strip");
  graph->show_counts(counts_[channel_], channel_);
  auto* const graphs = new QVBoxLayout;
  graphs->setSpacing(2);
  graphs->addWidget(graph);
  graphs->addWidget(strip);

  auto* const values = new QGridLayout;
  const auto add_value = [&](const char* name, int row, int column) {
    auto* const value = add<QLabel>(name);
    value->setMinimumWidth(fontMetrics().horizontalAdvance("0000000000"));
    values->addWidget(label(value), row, 2 * column);
    values->addWidget(value, row, 2 * column + 1);
    values->setColumnStretch(2 * column + 1, 1);
    return value;
  };
  level_ = add_value("level", 0, 0);
  count_ = add_value("count", 1, 0);
  add_value("pixels", 0, 1)->setText(QString::number(pixels_));
  percentile_ = add_value("percentile", 1, 1);

  auto* const page = new QVBoxLayout(this);
  page->addLayout(top);
  page->addLayout(graphs, 1);
  page->addLayout(values);
  page->addWidget(add_buttons(QDialogButtonBox::Close));
  localise("IDD_HISTOGRAM");

  connect(channel, &QComboBox::currentIndexChanged, this, [this, graph, strip](int index) {
    channel_ = static_cast<Channel>(index);
    graph->show_counts(counts_[channel_], channel_);
    strip->set_channel(channel_);
  });
  connect(graph, &CHisGraph::level_pointed, this, [this](int level) {
    UpdateRangeTexts(QString::number(level), pixels_between(level, level), pixels_between(0, level));
  });
  connect(graph, &CHisGraph::band_dragged, this, [this](int first, int last) {
    const int64_t count = pixels_between(first, last);
    UpdateRangeTexts(format_text("%d...%d", first, last), count, count);
  });
  for (QLabel* const value : {level_, count_, percentile_}) connect(graph, &CHisGraph::left, value, &QLabel::clear);
}

int64_t CHisDlg::pixels_between(int first, int last) const {
  return std::accumulate(counts_[channel_].begin() + first, counts_[channel_].begin() + last + 1, int64_t{0});
}

void CHisDlg::UpdateRangeTexts(const QString& levels, int64_t count, int64_t share) {
  level_->setText(levels);
  count_->setText(QString::number(count));
  percentile_->setText(format_text("%.2f %%", static_cast<double>(share) * 100 / static_cast<double>(pixels_)));
}
