// Switches the link of the built-in panel between several data rates. The link's clock disturbs radios, so the host
// selects the rate. There is a table of rates for each video mode.
#include "display/expert/platform_expert.h"
#include "display/mipi/panel_service.h"
#include "display/panel/aggressor_table.h"
#include "display/platform/boot_args.h"
#include "kit/services/data_property.h"

bool VelkoPYXMIPIPanel::createMIPISACAggressorTables() {
  if (!boot_arg("sac-enable", find_u32(*this, "sac-enable", 0))) return true;
  rate_changes_ = PYXAVAsyncEventSource::create([this] { applyAggressorRow(); }, *this, "mipiAggressor");
  if (!rate_changes_) {
    AV_LOG(kAvError, "handleStart", "failed to create MIPI sac event source\n");
    return false;
  }
  const PYXExpert& expert = *PYXExpert::instance();
  if (const auto display = expert.getDisplayTimingForTag(expert.timing_tag()))
    rates_ = read_aggressor_tables(*display);
  if (!rates_) {
    AV_LOG(kAvInfo, "handleStart", "missing aggressor table");
    return true;
  }
  for (u32 i = 0; i < rates_->getCount(); ++i) {
    const u32 none = aggressor_table(*rates_, i).getCount();
    rate_selections_.push_back({none, none});
  }
  return true;
}

IoStatus VelkoPYXMIPIPanel::set_rate_table() {
  if (!rates_) return IoStatus::ok;
  if (mode_ >= rates_->getCount()) {
    AV_LOG(kAvError, "startLinkGated", "invalid video mode index");
    return IoStatus::bad_argument;
  }
  setAgileLinkRateTable(&aggressor_table(*rates_, mode_));
  return IoStatus::ok;
}

// Called when the link was started, which always happens with the default rate. Makes another thread apply the rate
// that the host has selected.
void VelkoPYXMIPIPanel::restore_selected_rate() {
  if (mode_ >= rate_selections_.size()) return;
  rate_selections_[mode_].applied = aggressor_table(*rates_, mode_).getCount();
  rate_changes_->signal();
}

IoStatus VelkoPYXMIPIPanel::selectSACAggressor(u32 table, u32 row) {
  const auto select = [&] {
    if (!rates_) return IoStatus::unsupported;
    if (table >= rates_->getCount() || row >= aggressor_table(*rates_, table).getCount())
      return IoStatus::bad_argument;
    getWorkloop()->runAction([&] { rate_selections_[table].requested = row; });
    rate_changes_->signal();
    return IoStatus::ok;
  };
  const IoStatus status = select();
  if (status != IoStatus::ok) AV_LOG(kAvError, __func__, "ret=0x%08x\n", static_cast<u32>(status));
  return status;
}

// Applies the link rate that the host has selected for the active video mode. Choices for other modes are applied when
// the link starts in these modes.
void VelkoPYXMIPIPanel::applyAggressorRow() {
  if (!isLinkEnabled(kAvVideo, kAvUpstream) || mode_ >= rate_selections_.size()) return;
  RateSelection& choice = rate_selections_[mode_];
  if (choice.applied == choice.requested) return;
  choice.applied = choice.requested;
  ignore(mipi_device().setPLLFreq(choice.requested));
}
