#include "app/process/combine/stitch_wizard.h"

#include <QComboBox>
#include <QFormLayout>
#include <functional>
#include <vector>

#include "app/base/setting.h"
#include "app/base/shell.h"
#include "app/process/combine/slider_page.h"
#include "lintavo/lintavo.h"
#include "ui/modal.h"

namespace {

constexpr const char* kSection = "Stitch";
constexpr StitchOptions kDefaults;

class CStitchOption1Page : public ui::SheetPage {
 public:
  explicit CStitchOption1Page(StitchOptions& options) : options_(options), rows_(new QFormLayout(this)) {
    add_choice("Direction", &StitchOptions::direction, {"ids_stitch_horz", "ids_stitch_vert", "ids_stitch_none"});
    add_choice("Wraptype", &StitchOptions::wraptype,
               {"ids_stitch_plane", "ids_stitch_cylindrical", "ids_stitch_spherical", "ids_stitch_fisheye",
                "ids_stitch_stereographic", "ids_stitch_mercator", "ids_stitch_transversemercator"});
    add_choice("SeamFinder", &StitchOptions::seamfinder,
               {"ids_stitch_none", "ids_stitch_seam_finder_voronoi", "ids_stitch_seam_finder_graph_cut_color",
                "ids_stitch_seam_finder_graph_cut_color_grad"});
    add_choice("ExposureCompensation", &StitchOptions::exposurecompensation,
               {"ids_stitch_none", "ids_stitch_ec_gain", "ids_stitch_ec_bg"});
    add_choice("BundleAdjust", &StitchOptions::bundleadjust, {"ids_stitch_ba_ray", "ids_stitch_ba_reproj"});
    auto* const defaults = add_button("defaults", [this] {
      for (const Choice& choice : choices_) choice.box->setCurrentIndex(choice.setting.otherwise);
    });
    rows_->addRow(defaults);
    rows_->setAlignment(defaults, Qt::AlignRight);
    localise("IDD_STITCHOPTION1");
  }

  void activated() override { sheet()->set_buttons(ui::PageSheet::Back | ui::PageSheet::Next | ui::PageSheet::Finish); }
  bool leave() override {
    for (const Choice& choice : choices_) {
      choice.take(choice.box->currentIndex());
      choice.setting.write(choice.box->currentIndex());
    }
    return true;
  }

 private:
  struct Choice {
    Setting<int> setting;
    QComboBox* box;
    std::function<void(int)> take;
  };

  // Adds a list of choices. `texts` has a text for each value, in the order of the values.
  template <class Enum>
  void add_choice(const char* key, Enum StitchOptions::*value, std::initializer_list<const char*> texts) {
    auto* const box = add<QComboBox>(QString(key).toLower());
    for (const char* text : texts) box->addItem(lintavo_string(text));
    const Setting<int> setting{kSection, key, static_cast<int>(kDefaults.*value), 0, box->count() - 1};
    box->setCurrentIndex(setting.read());
    rows_->addRow(label(box), box);
    choices_.push_back({setting, box, [this, value](int index) { options_.*value = static_cast<Enum>(index); }});
  }

  StitchOptions& options_;
  QFormLayout* const rows_;
  std::vector<Choice> choices_;
};

}  // namespace

std::optional<StitchOptions> ask_stitch_options(ui::SheetPage* source) {
  constexpr const char* kTitle = "ids_toolbar_stich";
  StitchOptions options;
  ui::Modal<ui::PageSheet> sheet(lintavo_string(kTitle), ui::PageSheet::Wizard, shell().window());
  if (source) sheet->add(kTitle, source);
  sheet->add(kTitle, new CStitchOption1Page(options));
  sheet->add(kTitle, new SliderPage({"IDD_STITCHOPTION2",
                                     kSection,
                                     {{"matchconf", &options.matchconf, 1, 100, kDefaults.matchconf},
                                      {"confthresh", &options.confthresh, 1, 100, kDefaults.confthresh},
                                      {"matchstrength", &options.matchstrength, 0, 100, kDefaults.matchstrength},
                                      {"blendstrength", &options.blendstrength, 0, 100, kDefaults.blendstrength}}}));
  sheet->show_page(0);
  if (sheet.run() != ui::PageSheet::kFinished) return {};
  return options;
}
