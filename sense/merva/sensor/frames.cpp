#include "sense/merva/sensor/frames.h"

#include "sense/merva/sensor/counters.h"
#include "sense/merva/sensor/exposure.h"
#include "sense/merva/sensor/frame_channels.h"
#include "sense/merva/sensor/output.h"
#include "sense/merva/sensor/rate.h"
#include "sense/merva/sensor/registers.h"
#include "sense/platform/devices.h"
#include "sense/platform/interfaces/probes.h"

MervaChipMode merva_chip_mode;
MervaHooks merva_hooks;
u16 merva_identity;

namespace {
constexpr u16 kRestartedBit = 1 << 5;  // the chip has lost its settings
constexpr u16 kStartErrorBits = 0x1A, kErrorBits = kStartErrorBits | kRestartedBit;
constexpr u16 kMaskForMaxFrameRate = merva_rate_mask(kMervaMaxFrameRateIndex);
bool is_streaming;

void count_status_events(u16 status) {
  merva_status_count(status);
  if (status & kRestartedBit) merva_increment_counter(kMervaRestarts);
}

void call_statistics_hook(const merva_frame& frame) {
  if (merva_hooks.statistics) merva_hooks.statistics(frame, merva_exposure_of_latest_frame());
}

// Returns false if the chip has reported an error.
bool check(merva_frame& frame) {
  merva_update_exposure_of_latest_frame();
  if (frame.rate == kMaskForMaxFrameRate) merva_exposure_send_with_frame();
  count_status_events(frame.status);
  if (frame.status & kErrorBits) {
    merva_increment_counter(kMervaErrorFrames);
    if (merva_hooks.error) merva_hooks.error();
    return false;
  }
  call_statistics_hook(frame);
  frame.stamp = merva_exposure_of_latest_frame();
  return true;
}

void merva_frame_done(Sequencer*, u32, void*) {
  const ProbedScope probe(kMervaFrameProbe);
  const bool is_ours = merva_chip_mode != kMervaDirectSensorAccess;
  merva_frame frame;
  merva_pop_frame(frame);
  const u16 status = frame.status, rate = frame.rate;
  if (is_ours && !check(frame)) return;
  if (merva_hooks.frame) merva_hooks.frame(&frame, 1);
  if (!is_ours) return;
  if (auto* const counted = merva_current_usage_statistics().at(merva_rate_index_from_mask(rate)))
    ++counted->frames;
  if (status) merva_chip_write_reg(kMervaStatusRegister, 0);
  if (rate != kMaskForMaxFrameRate) merva_exposure_refresh();
}

void merva_batch_done(Sequencer*, u32, void*) {
  merva_frame frames[kMervaBatchSize];
  merva_pop_frame_batch(frames);
  merva_update_exposure_of_latest_frame();
  u16 status = 0;
  for (merva_frame& frame : frames) {
    count_status_events(frame.status);
    status |= frame.status;
    frame.stamp = merva_exposure_of_latest_frame();
  }
  if (!status) {
    call_statistics_hook(frames[0]);
    merva_exposure_refresh();
    if (merva_hooks.batch) merva_hooks.batch(frames, kMervaBatchSize);
  } else {
    merva_chip_write_reg(kMervaStatusRegister, 0);
    if (status & kRestartedBit && merva_hooks.error) merva_hooks.error();
  }
  merva_prepare_frame_batch(status != 0);
}

void reset_chip_after_power_loss() {
  constexpr u32 kPowerPin = 69;
  u8 has_power = 1;
  if (always_on_pins.get_level(kPowerPin, &has_power) != KSQ_ST_OK || has_power) return;
  merva_chip_reset(kMervaResetByPin);
  merva_chip_write_config();
  merva_increment_counter(kMervaPowerCycles);
}

void handle_initial_chip_status() {
  const u16 status = merva_chip_read_reg(kMervaStatusRegister);
  if (!merva_status_count(status)) return;
  if (status & kStartErrorBits) {
    merva_increment_counter(kMervaErrorFrames);
    merva_chip_write_config();
  } else if (status & kRestartedBit) {
    merva_chip_write_config();
    merva_chip_write_reg(kMervaStatusRegister, status & ~kRestartedBit);
  } else {
    merva_chip_write_reg(kMervaStatusRegister, 0);
  }
}

bool write_and_verify(MervaRegister address, u16 value) {
  return merva_chip_write_reg(address, value) == 0 && merva_chip_read_reg(address) == value;
}
}  // namespace

bool merva_chip_bringup() {
  constexpr u16 kIdentity = 0xA8, kRevision = 1;
  if (!crown_sequencer.table || !merva_start_register_access()) return false;
  merva_identity = merva_chip_read_reg(kMervaIdentityRegister);
  return (merva_identity & ~kRevision) == kIdentity &&
         write_and_verify(kMervaOutputRegister, merva_output_word) &&
         write_and_verify(kMervaFirstPixelOrderRegister, kMervaPixelOrder[0]) &&
         write_and_verify(kMervaSecondPixelOrderRegister, kMervaPixelOrder[1]) &&
         merva_chip_write_reg(kMervaStatusRegister, 0) == 0 && merva_start_frame_channels();
}

void merva_chip_start() {
  if (is_streaming) return;
  reset_chip_after_power_loss();
  is_streaming = true;
  const bool in_batches = merva_chip_mode == kMervaFrameBatches;
  merva_open_frame_channels(in_batches, in_batches ? merva_batch_done : merva_frame_done);
  handle_initial_chip_status();
  merva_exposure_start();
  if (merva_chip_mode == kMervaSingleFrames) merva_write_frame_rate();
  if (in_batches) merva_start_batches();
  if (merva_chip_mode != kMervaDirectSensorAccess) ++merva_current_usage_statistics().starts;
}

void merva_chip_stop(bool is_deep) {
  if (!is_streaming) return;
  merva_close_frame_channels();
  merva_chip_write_reg(kMervaRateRegister, merva_idle_rate_value(is_deep));
  is_streaming = false;
  if (merva_chip_mode != kMervaDirectSensorAccess) ++merva_current_usage_statistics().stops;
}

bool merva_is_streaming() { return is_streaming; }
