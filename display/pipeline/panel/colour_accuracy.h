// Two measurements of the panel, which the display's controller makes with each frame: the accuracy of the colours, and
// the electric charge of the panel. The system management controller stores the accuracy, so that it survives restarts.
// The host can read the charge.
#pragma once
#include "common/io_status.h"
#include "display/block_base/block.h"
#include "display/library/scheduler.h"
#include "kernel/scheduler/lock.h"

namespace GXV {

struct ColourAccuracy {
  std::array<u32, 4> figures;
  u32 last_figure, reserved;
  u64 sum;
};

// The data that the system management controller stores under the key 'DCAL'
struct ColourAccuracyRecord {
  std::array<u32, 4> figures;
  u32 high_sum, low_sum;
  u32 last_figure;
  u32 reserved[9];
};
static_assert(sizeof(ColourAccuracyRecord) == 64);

class PanelMeasurements final : PropertyOwner {
 public:
  // May block until the system management controller responds.
  using SaveAccuracyCallback = IoStatus (*)(const ColourAccuracyRecord& memory);

  PanelMeasurements(PipeServices& pipe, SaveAccuracyCallback save) : pipe_(pipe), save_(save) {}

  GXVStatus init_ca_pmu();  // from this call on, the accuracy is stored in the system management controller
  // These functions receive the two measurements. The pipe of this chip makes neither, so nothing calls them, and the
  // host reads 0.
  void record_colour_accuracy(const ColourAccuracy& accuracy);
  void record_panel_charge(u32 charge);

 private:
  GXVStatus on_property_changed(RuntimeProperty id, bool is_new) override;
  void save_pmu_data(bool reset);

  PipeServices& pipe_;
  const SaveAccuracyCallback save_;
  Ref<UPAsynchronousScheduler> worker_;
  _ksq_lock lock_;
  ColourAccuracy accuracy_{};  // protected by `lock_`
  u32 charge_ = 0, lowest_charge_ = 0, highest_charge_ = 0;
  bool has_extremes_ = false;

  // The host sets one of these properties to request the action in its name. The property returns to false when the
  // action is complete.
  Property<RuntimeProperty::resetAPTCA> resets_accuracy_{pipe_.properties, *this, false};
  Property<RuntimeProperty::publishChargeValues> publishes_charge_{pipe_.properties, *this, false};
  Property<RuntimeProperty::resetChargeValues> resets_charge_{pipe_.properties, *this, false};
};

}  // namespace GXV
