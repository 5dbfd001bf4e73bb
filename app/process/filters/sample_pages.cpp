#include "app/process/filters/sample_pages.h"

#include <QAbstractButton>
#include <QGroupBox>

#include "app/process/filters/filter_sample.h"
#include "imaging/bitmap/engine.h"
#include "lintavo/lintavo.h"

namespace {

constexpr const char *kEnhance = "Brenlow/Enhance_Page", *kEdge = "Brenlow/Edge_Page",
                     *kMorphological = "Brenlow/Morphological_Page";
constexpr Setting<int> kEnhanceType{kEnhance, "FilterType", 0, 0, kEnhanceRank};
constexpr Setting<int> kEnhanceSize{kEnhance, "StructType", 0, 0, kSizeLarge};
constexpr Setting<int> kWindow{kEnhance, "WindowSize", 128, 1, 256};
constexpr Setting<int> kRank{kEnhance, "MedianRank", 50, 1, 100};
constexpr Setting<int> kLocal{kEnhance, "LocalEqualizeOrNot", 0, 0, 1};
constexpr Setting<int> kMapping{kEnhance, "LocalEqualizeSelection", 0, 0, kEqualizeBestFit};
constexpr Setting<int> kEdgeType{kEdge, "FilterType", 0, 0, kEdgeVertical};
constexpr Setting<int> kEdgeSize{kEdge, "StructType", 0, 0, kSizeLarge};
constexpr Setting<int> kMorphType{kMorphological, "FilterType", 0, 0, kMorphWatershed};
constexpr Setting<int> kMorphShape{kMorphological, "StructTypeOne", 0, 0, kShapeCircle11};
constexpr Setting<int> kMorphSize{kMorphological, "StructTypeTwo", 0, 0, kSizeLarge};
constexpr Setting<int> kThreshold{kMorphological, "Threshold", 50, 1, 100};

}  // namespace

SamplePage::SamplePage(const char* undo_key, const Setting<int>& type, std::initializer_list<const char*> filters)
    : FilterPage(undo_key), type_(type) {
  QVBoxLayout* const column = add_group("filters");
  filters_ = add_choices(column, type, filters).buttons;
  column->addStretch();
  options_ = add_group("option");
}

void SamplePage::leave_out(int filter) {
  filters_->button(filter)->setEnabled(false);
}

void SamplePage::finish(const char* texts) {
  QVBoxLayout* const column = add_group("sample_group");
  sample_ = add<FilterSample>("sample");
  column->addWidget(sample_, 0, Qt::AlignTop | Qt::AlignHCenter);
  localise(texts);
  keep_room(options_);
}

void SamplePage::activated() {
  sample_->show_corner();
  FilterPage::activated();
}

void SamplePage::set_image(const PackedDib& image) {
  sample_->set_image(image);
}

void SamplePage::values_changed() {
  if (!filters_->checkedButton()->isEnabled()) set_value(type_, 0);
  show_options();
  sample_->set_filter(filter());
}

CEnhancePage::CEnhancePage()
    : SamplePage(
          "ids_pd_enhancement", kEnhanceType,
          {"low_pass", "high_pass", "gauss", "high_gauss", "equalization", "sharpness", "flatten", "median", "rank"}) {
  sizes_ = add_choices(options_, kEnhanceSize, {"small", "medium", "large"});
  mappings_ = add_choices(options_, kMapping, {"linear", "exp", "log", "best_fit"});
  passes_ = add_number(options_, kPasses, "passes");
  strength_ = add_number(options_, kStrength, "strength");
  rank_ = add_number(options_, kRank, "rank_percent");
  local_ = add_check(options_, kLocal, "local");
  window_ = add_number(options_, kWindow, "window");
  static_cast<QAbstractButton*>(local_)->setText(lintavo_string("ids_pd_equalize"));
  for (int id = kEqualizeLinear; const char* key : {"ids_linear", "ids_exp", "ids_log", "ids_pd_bestfit"})
    mappings_.buttons->button(id++)->setText(lintavo_string(key));
  leave_out(kEnhanceFlatten);
  finish("IDD_ENHANCE");
}

void CEnhancePage::show_options() {
  const auto type = value<DibEnhanceFilter>(kEnhanceType);
  const bool equalizes = type == kEnhanceEqualization;
  for (int size = kSizeSmall; size <= kSizeLarge; ++size) {
    const int side = 2 * size + (type == kEnhanceHighGauss ? 5 : 3);
    sizes_.buttons->button(size)->setText(format_text(lintavo_string("ids_filter_size"), side, side));
  }
  sizes_.all->setVisible(!equalizes);
  passes_->setVisible(!equalizes);
  strength_->setVisible(!equalizes && type != kEnhanceMedian && type != kEnhanceRank);
  rank_->setVisible(type == kEnhanceRank);
  for (QWidget* const option : {mappings_.all, local_, window_}) option->setVisible(equalizes);
  window_->setEnabled(value<bool>(kLocal));
}

Change CEnhancePage::level_filter() const {
  return std::bind(dib_enhance_filter, std::placeholders::_1, value<DibFilterSize>(kEnhanceSize), value(kPasses),
                   value(kStrength), value(kWindow), value(kRank), value<DibEnhanceFilter>(kEnhanceType),
                   value<bool>(kLocal), value<DibEqualization>(kMapping));
}

CEdgePage::CEdgePage()
    : SamplePage("ids_pd_edge", kEdgeType,
                 {"sobel", "roberts", "sculpt", "laplace", "variance", "horizontal", "vertical"}) {
  sizes_ = add_choices(options_, kEdgeSize, {"small", "medium", "large"}).all;
  passes_ = add_number(options_, kPasses, "passes");
  strength_ = add_number(options_, kStrength, "strength");
  leave_out(kEdgeVariance);
  finish("IDD_EDGE");
}

void CEdgePage::show_options() {
  const auto type = value<DibEdgeFilter>(kEdgeType);
  const bool fixed = type == kEdgeSobel || type == kEdgeRoberts;
  sizes_->setVisible(!fixed && type != kEdgeSculpt);
  for (QWidget* const option : {passes_, strength_}) option->setVisible(!fixed);
}

Change CEdgePage::level_filter() const {
  return std::bind(dib_edge_filter, std::placeholders::_1, value<DibFilterSize>(kEdgeSize), value(kPasses),
                   value(kStrength), value<DibEdgeFilter>(kEdgeType));
}

CMorPage::CMorPage()
    : SamplePage(
          "ids_pd_morphologic", kMorphType,
          {"erode", "dilate", "open", "close", "top_hat", "well", "gradient", "distance", "thinning", "watershed"}) {
  shapes_ =
      add_choices(options_, kMorphShape, {"square", "row", "column", "cross", "circle_5", "circle_7", "circle_11"}).all;
  sizes_ = add_choices(options_, kMorphSize, {"small", "medium", "large"}).all;
  passes_ = add_number(options_, kPasses, "passes");
  strength_ = add_number(options_, kStrength, "strength");
  threshold_ = add_number(options_, kThreshold, "threshold");
  leave_out(kMorphWatershed);
  finish("IDD_MORPAGE");
}

void CMorPage::set_image(const PackedDib& image) {
  for (int type = kMorphGradient; type < kMorphWatershed; ++type)
    filters_->button(type)->setEnabled(!dib_is_color(image));
  SamplePage::set_image(image);
}

void CMorPage::show_options() {
  const auto type = value<DibMorphologyFilter>(kMorphType);
  shapes_->setVisible(type <= kMorphClose);
  sizes_->setVisible(type >= kMorphTopHat && type <= kMorphGradient);
  passes_->setVisible(type <= kMorphGradient);
  strength_->setVisible(type == kMorphTopHat || type == kMorphWell);
  threshold_->setVisible(type >= kMorphDistance);
}

Change CMorPage::level_filter() const {
  return [passes = value(kPasses), strength = value(kStrength), shape = value<DibShape>(kMorphShape),
          size = value<DibFilterSize>(kMorphSize), type = value<DibMorphologyFilter>(kMorphType),
          threshold = value(kThreshold)](PackedDib& image) {
    return dib_morphology_filter(image, passes, strength, shape, size, type, threshold);
  };
}
