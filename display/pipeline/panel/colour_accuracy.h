// How true the panel's colours are and what charge it holds, as the display's own controller finds out frame by frame. The
// system management controller keeps the first over a restart, and the host asks for the other.
#pragma once
#include "common/io_status.h"
#include "display/block_base/block.h"
#include "display/library/scheduler.h"
#include "kernel/threads/lock.h"

namespace GXV {

struct ColourAccuracy {
  std::array<u32, 4> figures;
  u32 last_figure, reserved;
  u64 sum;
};

// What the system management controller has under the key 'DCAL'.
struct ColourAccuracyMemory {
  std::array<u32, 4> figures;
  u32 high_sum, low_sum;
  u32 last_figure;
  u32 reserved[9];
};
static_assert(sizeof(ColourAccuracyMemory) == 64);

class PanelCharge final : PropertyOwner {
 public:
  using Save = IoStatus (*)(const ColourAccuracyMemory& memory);  // may wait for the controller

  PanelCharge(PipeServices& pipe, Save save) : pipe_(pipe), save_(save) {}

  GXVStatus init_ca_pmu();  // from now on the controller keeps it
  // What a pipe measures of its panel. This one measures neither, so the host reads 0.
  void note_accuracy(const ColourAccuracy& accuracy);
  void note_charge(u32 charge);

 private:
  GXVStatus property_changed(RuntimeProperty id, bool is_new) override;
  void save_pmu_data(bool reset);

  PipeServices& pipe_;
  const Save save_;
  Ref<UPAsynchronousScheduler> worker_;
  _ksq_lock lock_;
  ColourAccuracy accuracy_{};  // guarded by lock_
  u32 charge_ = 0, lowest_charge_ = 0, highest_charge_ = 0;
  bool has_extremes_ = false;

  // The host sets them, and they are false again when it is done.
  Property<RuntimeProperty::resetAPTCA> resets_accuracy_{pipe_.properties, *this, false};
  Property<RuntimeProperty::publishChargeValues> publishes_charge_{pipe_.properties, *this, false};
  Property<RuntimeProperty::resetChargeValues> resets_charge_{pipe_.properties, *this, false};
};

}  // namespace GXV
