#include "app/capture/pages/batch_record_page.h"

#include <QFormLayout>

#include "app/capture/batch_plan.h"
#include "ui/count_edit.h"

CBatchRecordDlg::CBatchRecordDlg() {
  const BatchPlan plan = BatchPlan::stored();
  number_ = add<ui::CountEdit>("number", plan.videos, BatchPlan::kFewestVideos, BatchPlan::kMostVideos);
  interval_ = add<ui::CountEdit>("interval", plan.interval, 0, BatchPlan::kLongestInterval);
  auto* const rows = new QFormLayout(this);
  rows->setFieldGrowthPolicy(QFormLayout::FieldsStayAtSizeHint);
  rows->addRow(label(number_), number_);
  rows->addRow(label(interval_), interval_);
  localise("IDD_BATCHRECORD");
}

bool CBatchRecordDlg::leave() {
  return number_->check() && interval_->check();
}

bool CBatchRecordDlg::apply() {
  BatchPlan{number_->value(), interval_->value()}.store();
  return true;
}
