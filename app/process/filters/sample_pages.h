// The pages of the filter sheet that offer the engine's own filters, each with a sample of what it does.
#pragma once
#include "app/process/filters/filter_page.h"

class FilterSample;

// Three columns: the filters, the options of the one chosen, the sample.
class SamplePage : public FilterPage {
 public:
  void set_image(const PackedDib&) override;
  void activated() override;

 protected:
  SamplePage(const char* undo_key, const FilterSetting& type, std::initializer_list<const char*> filters);
  void finish(const char* texts);  // after the options were added
  virtual void show_options() = 0;
  void values_changed() override;

  QButtonGroup* filters_;
  QVBoxLayout* options_;

 private:
  FilterSample* sample_ = nullptr;
};

class CEnhancePage : public SamplePage {
 public:
  CEnhancePage();
  Change filter() const override;

 private:
  void show_options() override;
  Choices sizes_, mappings_;
  QWidget *passes_, *strength_, *rank_, *local_, *window_;
};

class CEdgePage : public SamplePage {
 public:
  CEdgePage();
  Change filter() const override;

 private:
  void show_options() override;
  QWidget *sizes_, *passes_, *strength_;
};

class CMorPage : public SamplePage {
 public:
  CMorPage();
  Change filter() const override;
  void set_image(const PackedDib&) override;

 private:
  void show_options() override;
  QWidget *shapes_, *sizes_, *passes_, *strength_, *threshold_;
  bool colour_ = false;
};
