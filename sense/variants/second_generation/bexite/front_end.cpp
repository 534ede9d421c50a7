#include "sense/variants/second_generation/bexite/front_end.h"

#include <algorithm>
#include <utility>

#include "kernel/crash.h"
#include "kernel/time/timer.h"
#include "sense/front_ends/chebyshev_window.h"
#include "sense/optical/reports.h"
#include "sense/variants/second_generation/bexite/error_log.h"
#include "sense/variants/second_generation/bexite/frame_checks.h"
#include "sense/variants/second_generation/bexite/frame_parse.h"
#include "sense/variants/second_generation/bexite/supply.h"

namespace {
constexpr RegisterField kTrimA{0, 0x15, 4, 4}, kTrimB{0, 0x16, 2, 6}, kStartMask{0, 0x30, 2, 3},
    kTrimsAreSet{0, 0x22, 14, 1}, kRunStartSteps{0, 0x24, 3, 1}, kTakeNextStartStep{0, 0x27, 1, 1};
constexpr u32 kBothResourcesConfiguredFlags =
    bexite_frame_record::kFirstResourceConfigured | bexite_frame_record::kSecondResourceConfigured;
static_assert(sizeof(BexiteFrame) == 428);

void send_raw_frame(const BexiteFrame& frame) {
  struct [[gnu::packed]] {
    u8 report = 0x30;
    u16 first_word;
    u64 time;
    u16 status[3];  // status, start and error words
    u64 samples[kBexiteSampleCount];
    u8 zero = 0;
  } static report;
  static_assert(sizeof report == 402);
  report.first_word = frame.words[0];
  report.time = frame.ticks();
  std::memcpy(report.status, &frame.words[kBexiteStatusWordIndex], sizeof report.status);
  std::memcpy(report.samples, &frame.words[kBexiteFirstSampleWordIndex], sizeof report.samples);
  optical_iface_send(&report, sizeof report);
}
}  // namespace

bool BexiteFrontEnd::start(u32 watchdog) {
  constexpr u32 kQueuedFrames = 32;
  set_watchdog_number(watchdog);
  bexite_pri_load_defaults();
  bexite_pri_frame_parse(nullptr, true);
  return frames_.start(kQueuedFrames) && chip_.start(kChannel) && chip_.enable(true);
}

bool BexiteFrontEnd::add_client(const BexiteClient& client) {
  if (client_count_ == std::size(clients_)) return false;
  clients_[client_count_++] = client;
  return true;
}

// Functions for other threads than the front end's own thread.

void BexiteFrontEnd::request_start(u32 resource) {
  const bool had_light = std::exchange(is_light_requested_[resource], true);
  if (!had_light && !resource && state() == kRunning) bexite_pri_burst_clear();
  wake();
}

CommStatus BexiteFrontEnd::apply_settings() {
  if (state() < kIdle) return CommStatus::failed;
  if (state() == kIdle) return bexite_pri_flush();
  apply_is_due_ = true;
  return CommStatus::ok;
}

CommStatus BexiteFrontEnd::read_registers(u32 address, std::span<u16> values) {
  constexpr u32 kRegisters = 256;
  if (values.empty() || address + values.size() > kRegisters) return CommStatus::failed;
  return restart_if_failed(chip_.read(address, values));
}
CommStatus BexiteFrontEnd::read_window_function(std::span<u16, 256> window) {
  return restart_if_failed(chip_.read_port(kBexiteWindowFunctionPort, window));
}

void BexiteFrontEnd::count(Fault fault) {
  if (fault == Fault::timeout) bexite_count_error(kFrameTimeouts);
  if (fault == Fault::overflow) bexite_count_error(kQueueOverflows);
}

void BexiteFrontEnd::record_queue_level(u32 max_queued, u32 rise) {
  _bexite_pri_error_log[kMaxQueuedFrames].raise_to(max_queued);
  bexite_error_statistic(kMaxQueuedFrames).raise_to(max_queued);
  bexite_error_statistic(kQueueGrowth).count += rise;
}

// Functions that write to the chip.

CommStatus BexiteFrontEnd::restart_if_failed(bool is_answered) {
  if (!is_answered) {
    bexite_count_error(kBadChecksums);
    restart();
  }
  return ok_if(is_answered);
}

// Sends the commands that the host has queued, then the changed registers.
CommStatus BexiteFrontEnd::send_host_commands_and_settings() {
  const LockGuard guard(batch.lock);
  bool is_answered = true;
  if (batch.ends_with_window_function) {
    is_answered = chip_.send_data(batch.words[0], batch.list().subspan(1));
    batch.clear();
  }
  const bool fits = batch.add_changes(bexite_regs);
  if (fits && batch.count) is_answered &= chip_.send(batch.list());
  batch.clear();
  const CommStatus status = restart_if_failed(is_answered);
  return fits ? status : CommStatus::failed;
}

CommStatus BexiteFrontEnd::bexite_pri_flush() {
  if (state() == kReset) return CommStatus::failed;
  bexite_pri_pending_service();
  has_written_ |= bexite_regs.has_changes();
  return is_direct ? send_host_commands_and_settings() : restart_if_failed(chip_.send_changes(bexite_regs));
}

// Writes the changed registers, without which the chip would neither start nor stop. If they do not fit into one list
// with the host's commands, the first flush fails and drops the commands. The second flush then sends the registers.
bool BexiteFrontEnd::write_settings() {
  return bexite_pri_flush() == CommStatus::ok || bexite_pri_flush() == CommStatus::ok;
}
bool BexiteFrontEnd::set(const RegisterField& field, u32 value) {
  bexite_regs.set(field, value);
  return write_settings();
}

// Called between two frames: writes changed settings to the chip, and starts or stops the chip. In direct mode, it only
// does so after a call of apply_settings(), or if the host has requested a start while the chip was stopping.
void BexiteFrontEnd::write_pending_settings() {
  const bool must_start = state_ == kIdle && is_light_requested();
  if (state() < kStopping || (is_direct && !std::exchange(apply_is_due_, false) && !must_start)) return;
  apply_changes();
}

void BexiteFrontEnd::apply_changes() {
  for (u32 i = 0; i < kBexiteResourceCount; ++i) {
    const bool had_light = std::exchange(has_light_[i], is_light_requested_[i]);
    if (had_light && !has_light_[i]) bexite_resource_changed[i] = true;
  }
  if (state_ == kRunning && !is_light_requested()) {
    bexite_regs.set(kBexiteRunBit, 0);
    state_ = kStopping;
  }
  if (!write_settings()) return;
  if (state_ == kIdle && is_light_requested()) bexite_pri_start();
}

// Functions that start, restart and stop the chip.

void BexiteFrontEnd::power_cycle() {
  constexpr s64 kOffTime = 31;  // in microseconds
  state_ = kReset;
  ignore(bexite_pri_reset_line_set(0, 0));
  _ksq_delay_ticks(kOffTime);
  ignore(bexite_pri_reset_line_set(0, 1));
  bexite_pri_frame_parse(nullptr, true);
}

void BexiteFrontEnd::set_trims() {
  bexite_regs.set(kTrimB, trims.b);
  bexite_regs.set(kTrimA, trims.a);
}

void BexiteFrontEnd::start_bring_up(u16 status) {
  constexpr u32 kStatus = 0x2C;
  constexpr u16 kClearTwice[] = {chip_command(kWriteRegisters, kStatus), 4, 0, 0, 0, 0,
                                 chip_command(kWriteRegisters, kStatus), 4};
  {
    const LockGuard guard(batch.lock);
    batch.clear();
  }
  read_back.clear_values();
  if (!(status & kBexiteReady)) {
    restart();
    return;
  }
  if (!restart_if_failed(chip_.write(kStatus, status) && chip_.send(kClearTwice))) return;
  bexite_regs.set_without_sending(kBexiteStatus, 0);
  // An interrupted start can leave unsent changes of these registers, which must not be sent before their own step.
  for (const RegisterField& step : {kTrimsAreSet, kRunStartSteps, kTakeNextStartStep})
    bexite_regs.set_without_sending(step, 0);
  state_ = kBadTrims;
  if (!checks_start) {
    bexite_pri_configure();
    return;
  }
  if (!trims.are_valid()) return;
  bexite_regs.set(kBexiteStartRegister, 0x1F);
  if (!set(kStartMask, 0)) return;
  set_trims();
  if (write_settings() && set(kTrimsAreSet, 1) && set(kRunStartSteps, 1)) state_ = kFirstStartStep;
}

// Takes the next step of the start if the chip has confirmed the previous one. In `confirmed_steps`, there is one bit
// for each step, beginning with bit 2.
void BexiteFrontEnd::continue_start(u16 confirmed_steps) {
  const u32 step = state_ - kFirstStartStep;
  bexite_regs.set_without_sending(kBexiteStartRegister, confirmed_steps);
  if (!(confirmed_steps >> (2 + step) & 1)) {
    restart();
    return;
  }
  if (state_ == kLastStartStep) {
    bexite_pri_configure();
    return;
  }
  if (set(kTakeNextStartStep, !step)) state_ = static_cast<State>(state_ + 1);
}

CommStatus BexiteFrontEnd::write_all_settings() {
  static constexpr auto kWindow = chebyshev_window(0x7FFF);
  static_assert(kWindow[0] == 21 && kWindow[1] == 12 && kWindow[12] == 100 && kWindow[127] == 0x7FFF);
  bexite_regs.mark_all_changed();
  set_trims();
  bexite_regs.set(kBexiteStartRegister, 0x1C);
  bexite_regs.set(bexite_register(0x30), 0x1F);
  for (const u8 address : {0x22, 0x24, 0x27}) bexite_regs.set(bexite_register(address), 0);
  const CommStatus status =
      restart_if_failed(chip_.send_data(chip_command(kWriteToPort, kBexiteWindowFunctionPort), kWindow));
  return !status ? status : ok_if(write_settings());
}

void BexiteFrontEnd::bexite_pri_configure() {
  if (is_direct) {
    bexite_pri_load_defaults();
    ignore(bexite_pri_set_slot_count(0, 6, false));
    ignore(bexite_pri_set_slot_count(1, 2));
    std::ranges::fill(is_light_requested_, false);
  }
  // Reads the monitoring value, which is final once the chip is set up. It normally arrives with the frames, but an
  // idle chip sends no frames.
  constexpr u32 kMonitor = 0xF2;
  if (!write_all_settings() || !read_registers(kMonitor, {&monitor, 1})) return;
  state_ = kIdle;
  if (std::exchange(has_been_up_, true)) {
    resume_after_reset();
    return;
  }
  for (const BexiteClient& client : clients()) client.on_restart();
  wake();  // a client may have requested a start, and no frame of the idle chip would trigger it
}

// Resumes what the chip did before the reset.
void BexiteFrontEnd::resume_after_reset() {
  bexite_record.flags |= bexite_frame_record::kRestarted;
  if (bexite_regs.get(kBexiteRunBit)) {
    state_ = kRunning;
  } else if (is_light_requested()) {
    bexite_pri_start();
  } else if (!is_direct) {
    // An idle chip sends no frame, so the clients learn of the new configuration here.
    bexite_record.flags |= kBothResourcesConfiguredFlags;
    bexite_pri_dispatch();
    write_pending_settings();
  }
}

// Starts measuring. Waiting clients are notified when the first frame has arrived.
void BexiteFrontEnd::bexite_pri_start() {
  state_ = kRunning;  // first, since the effect of the host's next request depends on it
  bexite_regs.set(kBexiteRunBit, 1);
  bexite_pri_burst_clear();
  write_settings();
  // The host may have requested the stop just before the state changed. There was nothing to stop then.
  if (is_direct && !is_light_requested()) apply_is_due_ = true;
}

// Waits until a frame confirms the stop. If `kTimeout` frames arrive without this confirmation, the chip is assumed to
// have stopped.
void BexiteFrontEnd::check_stop_confirmation() {
  constexpr u32 kTimeout = 32;
  if (!BexiteSampleWord{bexite_record.samples[0].word}.is_configured) {
    if (++frames_since_stop_ <= kTimeout) return;
    bexite_count_error(kUnconfirmedStops);
    bexite_record.flags |= kBothResourcesConfiguredFlags;
  }
  frames_since_stop_ = 0;
  state_ = kIdle;
}

void BexiteFrontEnd::bexite_pri_dispatch() {
  if (is_direct) return;
  const bool is_stable = !has_written_ && !(bexite_record.flags & bexite_frame_record::kRestarted);
  for (const BexiteClient& client : clients()) client.on_frame(&bexite_record, is_stable);
  bexite_record.flags &= ~u32{bexite_frame_record::kRestarted};
}

// Functions that process the received frames.

void BexiteFrontEnd::update_state(const BexiteFrame& frame) {
  if (bexite_sample(frame, 0).is_configured) has_written_ = false;
  switch (state_) {
    case kReset: start_bring_up(frame.words[kBexiteStatusWordIndex]); return;
    case kFirstStartStep ... kLastStartStep: continue_start(frame.words[kBexiteStartWordIndex]); return;
    case kBadTrims:
    case kIdle: return;
    case kStopping: check_stop_confirmation(); break;
    case kRunning: break;
    default: KSQ_abort("[bexite_pri]: state machine unexpected state %d", state_);
  }
  bexite_pri_dispatch();
  write_pending_settings();
}

void BexiteFrontEnd::process_frame(const BexiteFrame& frame) {
  if (!frames_.has_valid_checksums(frame.words)) {
    ignore(restart_if_failed(false));
    return;
  }
  if (has_strobe) {
    ignore(bexite_pri_strobe_set(1));
    ignore(bexite_pri_strobe_set(0));
  }
  if (state_ != kReset) {
    if (sends_raw_frames) send_raw_frame(frame);
    if (frame.words[kBexiteStatusWordIndex] & kBexiteReady) {
      bexite_count_error(kUnexpectedResets);
      restart();
      return;
    }
  }

  monitor = frame.words[kBexiteMonitorWordIndex];
  bexite_regs.set_without_sending(kBexiteErrorState, frame.words[kBexiteErrorWordIndex]);
  const u32 saturations = _bexite_pri_error_log[kExternalSupplySaturations];
  bool is_good = bexite_check_status(frame);
  if (state_ >= kIdle) is_good &= bexite_check_samples(frame);
  if (!is_good && has_received_frame_) {
    restart();
    return;
  }
  has_received_frame_ = true;
  bexite_pri_handle_saturation(_bexite_pri_error_log[kExternalSupplySaturations] > saturations,
                               state_ == kRunning);

  bexite_pri_frame_parse(&frame, false);
  update_state(frame);
  if (!is_direct) kick_watchdog();
}

void BexiteFrontEnd::handle_request() {
  const bool has_host_stopped = is_direct && state() == kRunning && !is_light_requested();
  if (state() == kIdle || has_host_stopped) apply_changes();
  for (const BexiteClient& client : clients())
    if (client.on_request) client.on_request();
  // The clients may have ended their measurements while the chip was off. It then stays idle after its start.
  if (state() == kReset && !is_light_requested()) {
    bexite_regs.set(kBexiteRunBit, 0);
    bexite_pri_pending_service();
  }
}

bool BexiteFrontEnd::process_next_frame() {
  if (!frames_.pop(&received_)) return false;
  process_frame(received_);
  return true;
}
