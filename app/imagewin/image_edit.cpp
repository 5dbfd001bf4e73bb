#include "app/imagewin/image_edit.h"

#include <malloc.h>

#include <algorithm>
#include <vector>

#include "app/base/shell.h"
#include "lintavo/lintavo.h"
#include "platform/memory.h"
#include "ui/ask.h"

namespace {

// Removes the oldest undo steps of all windows until `needed` bytes of memory are free, and until the free memory is at
// least as large as the remaining steps: commands, new windows and other programs need memory, too.
//
// Each window keeps the opened picture, the present one, and those in which the user has cut counted objects.
void forget_old_steps(uint64_t needed) {
  struct Step {
    uint64_t number, bytes;
    CScopeView* view;
  };
  std::vector<Step> steps;
  uint64_t held = 0;
  for (CScopeView* const view : shell().views()) {
    const std::vector<UrEntry>& entries = view->history().entries();
    for (size_t row = 1; row < entries.size(); ++row) {
      const UrEntry& entry = entries[row];
      // A cut through counted objects is an entry without an image. It needs the image of the entry before it, so that
      // image stays.
      const bool cut = row + 1 < entries.size() && !entries[row + 1].image;
      if (static_cast<int>(row) == view->history().current() || !entry.image || cut) continue;
      steps.push_back({entry.number, entry.image.block().size(), view});
      held += steps.back().bytes;
    }
  }
  if (platform::memory_available() + held < needed) return;  // removing all these steps wouldn't free enough memory
  std::ranges::sort(steps, {}, &Step::number);
  for (const Step& step : steps) {
    if (platform::memory_available() >= std::max(held, needed)) return;
    const std::vector<UrEntry>& entries = step.view->history().entries();
    step.view->undo_forget(
        static_cast<int>(std::ranges::find(entries, step.number, &UrEntry::number) - entries.begin()));
    held -= step.bytes;
    malloc_trim(0);  // otherwise the freed memory of smaller pictures would still count as used
  }
}

}  // namespace

ImageEdit::ImageEdit(CScopeView& view) : view_(&view) {
  if (!view.may_edit() || !view.finish_parts() || !view.may_edit()) return;
  // The snapshot shares its pixels with the image, so the command's first write makes a copy. There must be room for
  // this copy, and for what the command itself needs.
  const uint64_t needed = 2 * static_cast<uint64_t>(view.image().block().size());
  forget_old_steps(needed);
  if (platform::memory_available() < needed) {
    ui::ask(&view, lintavo_string("ids_memory"));
    return;
  }
  snapshot_ = kept_ = view.image();
  ok_ = true;
}

ImageEdit::~ImageEdit() {
  restore();
}

ImageEdit::operator bool() const {
  return ok_;
}

void ImageEdit::show(const PackedDib& image) {
  if (!ok_ || !view_) return;
  previewed_ = true;
  put(image);
}

void ImageEdit::restore() {
  if (previewed_ && view_) put(kept_);
  previewed_ = false;
}

void ImageEdit::put(const PackedDib& image) {
  PackedDib& shown = view_->edit_image();
  if (shown.shares_with(image)) return;
  const bool size = shown.width() != image.width() || shown.height() != image.height();
  shown = image;
  if (size) {
    view_->UpdateLayout();
  } else {
    view_->DropPreviewImage();
  }
}

void ImageEdit::accept(const QString& undo_name) {
  if (!previewed_ || !view_) return;
  kept_ = view_->image();
  previewed_ = false;
  view_->push_undo(undo_name);
  view_->UpdateTitle();
}
