// The sequence of the burn-in block's jobs: updates of the history and of the compensation maps
#include "display/burnin/block.h"
#include "display/burnin/trace_ring.h"
#include "display/library/log.h"

namespace GXV {

void UPBlock_BICS_v4::set_state(State state) {
  if (state == kRunning && !has_history_) state = kAwaitHistory;
  if (state != state_) bic_trace(BicTrace::kState, state_, state);
  state_ = state;
  if (state == kRunning && !transfers_.is_active()) begin_next_job();
}

// Called when the host's driver stops. Its next instance sends the panel's wear history again. Until then, the
// statistics that were collected since the history was saved are kept.
void UPBlock_BICS_v4::await_history() {
  has_history_ = false;
  if (processor_) processor_->await_history();
  transfers_.abandon();
  if (state_ == kRunning) set_state(kRunning);
}

void UPBlock_BICS_v4::begin_next_job() {
  if (exposure_.is_due_for_update() && !exposure_.is_busy())
    update_history();
  else if (is_update_requested_)
    update_tables();
}

void UPBlock_BICS_v4::update_history() {
  set_state(kHistoryUpdate);
  const GXVStatus status =
      processor_->request_update(make_gated_completion<&UPBlock_BICS_v4::on_history_updated>(*this),
                                 exposure_.main.usage, exposure_.main.sample_bits);
  if (status != GXV_OK) on_history_updated({status});
}

void UPBlock_BICS_v4::on_history_updated(const BicResult& result) {
  if (result.status != GXV_OK && result.status != GXV_NOT_READY)
    log_error("GXV update_history failed [%X]\n", result.status);
  bic_trace(BicTrace::kCompletion, state_, result.status);
  exposure_.on_update_done(result.status == GXV_OK);
  set_state(kRunning);
}

// Starts to calculate new compensation maps. While the hardware still reads the previous maps, there is no memory for
// new ones.
void UPBlock_BICS_v4::update_tables() {
  next_ = retired_ ? nullptr : pool_.allocate();
  if (!next_) return;
  set_state(kBicCompute);
  is_update_requested_ = false;
  next_->invalidate_cache();
  const GXVStatus status = processor_->request_gain_full(
      make_gated_completion<&UPBlock_BICS_v4::on_tables_created>(*this), next_->maps());
  if (status != GXV_OK) on_tables_created({status});
}

void UPBlock_BICS_v4::on_tables_created(const BicResult& result) {
  bic_trace(BicTrace::kCompletion, state_, result.status);
  const Ref<BicData> made = std::exchange(next_, nullptr);
  if (result.status == GXV_OK) {
    made->clean_cache();
    for (u32 i = 0; i < made->channels.size(); ++i) made->channels[i].data_size = result.map_sizes[i];
    made->set_scales({});
    ageing_ = result.highest_gains;
    replace_tables(made);
  }
  set_state(kRunning);
  // Tries again when the next frame has been counted. By then, memory may be free or the processor idle.
  if (result.status == GXV_NO_MEMORY || result.status == GXV_NOT_READY) is_update_requested_ = true;
}

void UPBlock_BICS_v4::replace_tables(Ref<BicData> tables) {
  if (is_current_in_use_) retired_ = current_;
  current_ = std::move(tables);
  program_tables();
}

void UPBlock_BICS_v4::release_retired_tables(u32 swap_id) {
  if (!retired_until_ || retired_until_ != swap_id) return;
  retired_ = nullptr;
  retired_until_ = 0;
  // An update of the tables may have waited until the parked tables were released. set_state() starts it.
  if (state_ == kRunning) set_state(kRunning);
}

GXVStatus UPBlock_BICS_v4::request_update() {
  if (!can_access_hw()) return GXV_UNSUPPORTED;
  const bool is_possible = allows_updates_ && processor_ && state_ >= kRunning;
  const GXVStatus status = is_possible ? GXV_OK : GXV_NOT_READY;
  bic_trace(BicTrace::kUpdateRequest, state_, status);
  if (!is_possible) return status;
  is_update_requested_ = true;
  if (state_ == kRunning) set_state(kRunning);
  return GXV_OK;
}

u32 UPBlock_BICS_v4::forward_query(u64 first, u64) {
  if (processor_) processor_->host_ready(first != 0);
  return 0;
}

// --- Exposure --------------------------------------------------------------------------------------------------------

// Adds the last captured frame, which was displayed until now, to the sums. Because this takes long, only one frame in
// 1.6 seconds is added while the picture moves; this frame represents the others. Animations often repeat every second
// or two. With the golden ratio as interval, all their phases are counted.
void UPBlock_BICS_v4::record_exposure(bool is_last) {
  if (!accounted_until_) return;
  const u64 now = _ksq_timebase_now(), passed = now - accounted_until_;
  const bool has_stood = now - std::exchange(changed_, now) >= second_ / 4;
  const bool is_moving = !has_stood && !is_last;
  const u64 interval = is_moving ? second_ * 1618 / 1000 - delay_ : second_ / 64;
  if (passed < interval) return;
  const double seconds = static_cast<double>(passed) / static_cast<double>(second_);
  if (exposure_.start_bis_accum(seconds) != GXV_OK) return;
  accounted_until_ = now;
  delay_ = is_moving ? std::min(passed - interval, second_ / 4) : 0;
}

void UPBlock_BICS_v4::end_measurement() {
  record_exposure(true);
  accounted_until_ = 0;
}

void UPBlock_BICS_v4::frame_done(u32) {
  if (accounted_until_) {
    record_exposure();
  } else if (statistics_enabled()) {
    accounted_until_ = _ksq_timebase_now();
    // The first picture counts as displayed for long, so that it is added even if the next one follows soon.
    changed_ = 0;
  }
  if (skips_always_on_ && pipe.properties.get(RuntimeProperty::enableAOT)) accounted_until_ = 0;
}

void UPBlock_BICS_v4::on_frame_exposure_added() {
  static_cast<void>(pipe.block_data.in_gate([this] {
    if (state_ == kRunning) set_state(kRunning);
    return GXV_OK;
  }));
}

GXVStatus UPBlock_BICS_v4::on_property_changed(RuntimeProperty id, bool is_new) {
  if (!is_new) return GXV_OK;
  const bool turns_on = pipe.properties.get(id);
  if (id == RuntimeProperty::enableBIC) {
    if (turns_on && !can_access_hw()) return GXV_UNSUPPORTED;
    pipe.request_kpe();
    return GXV_OK;
  }
  GXVStatus status = GXV_UNSUPPORTED;
  if (turns_on && !can_access_hw())
    log_error("GXV: SBIM not supported\n");
  else
    status = exposure_.set_sbim_enabled(turns_on);
  if (status != GXV_OK) log_error("GXV: Failed to %sable SBIM\n", turns_on ? "en" : "dis");
  return status;
}

}  // namespace GXV
