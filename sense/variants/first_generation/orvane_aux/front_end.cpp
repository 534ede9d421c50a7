#include "sense/variants/first_generation/orvane_aux/front_end.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "kernel/threads/wait.h"
#include "kernel/time/timer.h"
#include "sense/front_ends/chebyshev_window.h"
#include "sense/kelsund/settings.h"

namespace {
constexpr u32 kRegisterPageCount = 2, kRegisterCount = 256;

AuxStatus status_of(const ChipFrame<kAuxFrameWordPairCount>& frame) {
  return {.word = frame.words[kAuxFrameStatusIndex] | u32{frame.words[kAuxFrameStatusIndex + 1]} << 16};
}

void send_raw_frame(const ChipFrame<kAuxFrameWordPairCount>& frame) {
  static AuxRawFrame report;
  report.time = frame.ticks();
  report.tag = kelsund_settings.raw_tag;
  report.status = status_of(frame).word;
  std::memcpy(report.samples, &frame.words[kAuxFrameSamplesIndex], sizeof report.samples);
  std::memcpy(&report.single_sample, &frame.words[kAuxFrameSingleSampleIndex], sizeof report.single_sample);
  kelsund_iface_send(&report, sizeof report);
  ++report.sequence;
}
}  // namespace

bool AuxiliaryFrontEnd::start(u32 watchdog) {
  constexpr u32 kQueuedFrames = 16;
  static constexpr auto kWindow = chebyshev_window(0xFFFF);
  set_watchdog_number(watchdog);
  coefficients = kWindow;
  registers.load_defaults();
  return link_.start() && link_.enable(true) && frames_.start(kQueuedFrames);
}

// Functions that other threads call.

CommStatus AuxiliaryFrontEnd::request(AuxRunMode mode) {
  const State state = this->state();
  if (state == kOff) return CommStatus::not_ready;
  if (mode == kAuxStopped) {
    if (state == kStartingStream) return CommStatus::not_ready;
  } else {
    if (state == kStoppingStream || state == kStoppingSingleMeasurement) return CommStatus::not_ready;
    if (state != kIdle && (mode == kAuxSingleMeasurement) != (state == kSingleMeasurement))
      return CommStatus::failed;
  }
  requested_mode_ = mode;
  wake();
  return CommStatus::ok;
}

CommStatus AuxiliaryFrontEnd::mode_set(u32 mode, u32 value) {
  constexpr u32 kMaxValue = 31, kSteps[] = {3, 5};
  if (mode > kAuxDisableSteps || value > kMaxValue) return CommStatus::bad_argument;
  const bool is_switch = mode == kAuxEnableSteps || mode == kAuxDisableSteps;
  if (state() != (is_switch ? kIdle : kStreaming)) return CommStatus::wrong_state;
  if (is_switch) {
    registers.set(kAuxStepsDisabled, mode == kAuxDisableSteps);
  } else {
    registers.set(kAuxStepValue, value);
    registers.set(kAuxStepMode, kSteps[mode]);
  }
  return flush();
}

void AuxiliaryFrontEnd::count(Fault fault) {
  switch (fault) {
    case Fault::restart:
      has_restarted_ = true;
      errors.count(kAuxResets);
      break;
    case Fault::timeout: errors.count(kAuxFrameTimeouts); break;
    case Fault::overflow: ++errors.statistics[kAuxQueueOverflows];
  }
}

CommStatus AuxiliaryFrontEnd::restart_if_failed(bool is_answered) {
  if (!is_answered) {
    errors.count(kAuxBadChecksums);
    restart();
  }
  return ok_if(is_answered);
}

CommStatus AuxiliaryFrontEnd::flush() {
  return registers.has_changes() ? restart_if_failed(link_.send_changes(registers)) : CommStatus::failed;
}

// Writes one register at once, without the other changes. If that fails, the register is written with the next changes.
CommStatus AuxiliaryFrontEnd::write_register_field_to_chip(const RegisterField& field, u32 value) {
  registers.set_without_sending(field, value);
  const u16 word = registers.get({field.page, field.address, 0, 16});
  const CommStatus status = restart_if_failed(link_.write(u32{field.page} << 8 | field.address, word));
  if (!status) registers.set(field, value);
  return status;
}

CommStatus AuxiliaryFrontEnd::write_registers(u32 page, u32 address, std::span<const u16> values) {
  u16 words[1 + burst_word_count(kRegisterCount)] = {select_page_command(page)};
  if (values.empty() || page >= kRegisterPageCount || values.size() > kRegisterCount)
    return CommStatus::failed;
  const u32 size = 1 + build_register_write_commands(words + 1, address, values);
  return restart_if_failed(link_.send({words, size}));
}

CommStatus AuxiliaryFrontEnd::read_registers(u32 page, u32 address, std::span<u16> values) {
  if (values.empty() || page >= kRegisterPageCount || address + values.size() > kRegisterCount)
    return CommStatus::failed;
  return restart_if_failed(link_.read(page << 8 | address, values));
}

CommStatus AuxiliaryFrontEnd::read_port(u32 port, std::span<u16> values) {
  constexpr u32 kSamplePort = 0xF0, kTailPort = 0xF1, kSampleWords = 112, kTailWords = 6;
  u32 most = kAuxCoefficientCount;
  if (port == kSamplePort) most = kSampleWords;
  if (port == kTailPort) most = kTailWords;
  if (values.empty() || values.size() > most) return CommStatus::failed;
  return restart_if_failed(link_.read_port(port, values));
}

CommStatus AuxiliaryFrontEnd::upload_coefficients() {
  u16 words[2 + kAuxCoefficientCount] = {select_page_command(0), kAuxCoefficientPort << 8 | kWriteToPort};
  std::ranges::copy(coefficients, words + 2);
  return restart_if_failed(link_.send(words));
}

// Functions that start, restart and stop the chip.

// Only bring_up() clears `was_stopping_`, when it sends the clients the last record of the stream. The chip may fail
// again before that.
void AuxiliaryFrontEnd::on_state_lost() {
  if (next_state() == kStoppingStream || next_state() == kStoppingSingleMeasurement) was_stopping_ = true;
  state_ = kOff;
}

// If the primary front end is already on when the host starts this one, the chip has power, too, and has signalled its
// start too early. A restart would interrupt the primary front end, which shares the power pin, so the chip's first frame
// is only fetched now. If the chip does not answer, the watchdog restarts it.
// The power may have been switched on just before. The sequencer would miss the chip's signal during the fetch, and the
// chip gives no other signal until its frame is fetched. Therefore, the fetch waits until the chip has surely started.
bool AuxiliaryFrontEnd::fetch_first_frame() {
  constexpr u32 kStartupTime = 10'000;  // in microseconds
  u8 has_power = 0;
  if (has_restarted_ || pins_.get_level(kPowerPin, &has_power) != KSQ_ST_OK || !has_power) return false;
  frames_.enable(false);  // otherwise, the signal would fetch the frame too early
  sleep_for(kStartupTime);
  return frames_.enable(true) && frames_.fetch();
}

// Restarts the chip, and also the primary front end, if `restart_limit_` allows it. While the host controls the chip
// directly, the watchdog is off, so the chip is always restarted at once.
void AuxiliaryFrontEnd::power_cycle() {
  constexpr s64 kOffTime = 31;  // in microseconds
  const bool may_restart = is_direct || restart_limit_.allows_restart(is_unresponsive());
  if (may_restart && !fetch_first_frame()) {
    restart_limit_.count_restart();
    ignore(set_power(false));
    _ksq_delay_ticks(kOffTime);
    ignore(set_power(true));
  }
  on_state_lost();
}

// Sends the settings to the chip after it has started, and resumes the requested measurement.
void AuxiliaryFrontEnd::bring_up() {
  read_back.pop_values();
  if (is_direct) {
    registers.load_defaults();
    requested_mode_ = kAuxStopped;
    was_stopping_ = false;
  }
  registers.set(kAuxRunMode, kAuxStopped);
  registers.mark_all_changed();
  state_ = kIdle;
  if (!flush() || !upload_coefficients()) return;
  restart_limit_.on_set_up();
  client_.on_restart();
  if (has_restarted_) record_.flags |= kKelsundRestarted;
  // The chip failed while it was stopping. Its last frame will not arrive, so the clients get an empty one.
  if (std::exchange(was_stopping_, false)) {
    record_.count = 0;
    record_.single_sample = {};
    kelsund_clients_call();
  }
  write_pending_mode();
}

AuxiliaryFrontEnd::State AuxiliaryFrontEnd::next_state() const {
  switch (state_) {
    case kIdle:
      if (requested_mode_ == kAuxStreaming) return kStartingStream;
      return requested_mode_ == kAuxSingleMeasurement ? kSingleMeasurement : kIdle;
    case kStreaming: return requested_mode_ == kAuxStopped ? kStoppingStream : kStreaming;
    case kSingleMeasurement:
      return requested_mode_ == kAuxStopped ? kStoppingSingleMeasurement : kSingleMeasurement;
    default: return state_;
  }
}

void AuxiliaryFrontEnd::write_pending_mode() {
  if (must_restart() || next_state() == state_) return;
  state_ = next_state();
  ignore(write_register_field_to_chip(kAuxRunMode, requested_mode_));
}

void AuxiliaryFrontEnd::update_state(AuxStatus status) {
  const auto is_last = [this] {
    return is_measuring_once() ? AuxSingleSampleTag{record_.single_sample.measured.tag}.is_last != 0
                               : record_.samples[kAuxSampleCount - 1].measured.full_tag().is_last != 0;
  };
  switch (state_) {
    case kStartingStream:
      if (!status.begins_stream) {
        restart();
        return;
      }
      state_ = kStreaming;
      write_pending_mode();
      return;
    case kStreaming:
      if (status.is_streaming)
        kelsund_clients_call();
      else
        restart();
      return;
    case kSingleMeasurement:
      if (status.is_single)
        kelsund_clients_call();
      else
        restart();
      return;
    case kStoppingStream:
    case kStoppingSingleMeasurement:
      if (is_last()) state_ = kIdle;
      kelsund_clients_call();
      return;
    default: return;
  }
}

void AuxiliaryFrontEnd::kelsund_clients_call() {
  if (!is_direct) client_.on_record(record_);
  record_.flags &= ~u32{kKelsundRestarted};
}

// Functions that process the received frames.

bool AuxiliaryFrontEnd::check(AuxStatus status) {
  const bool runs = state_ == kStreaming || state_ == kSingleMeasurement;
  const struct {
    bool happened;
    AuxErrorCounter error;
    bool is_bad;
  } kChecks[] = {
      {status.error1 != 0, kUnknownAuxStatusBit1, true},
      {status.error2 != 0, kUnknownAuxStatusBit2, true},
      {status.error4 != 0, kUnknownAuxStatusBit4, true},
      {status.error5 != 0, kUnknownAuxStatusBit5, true},
      {status.error6 != 0, kUnknownAuxStatusBit6, true},
      {status.warning7 != 0, kUnknownAuxStatusBit7, false},
      {status.warning8 && runs, kUnknownAuxStatusBit8, false},
      {status.warning9 && runs, kUnknownAuxStatusBit9, false},
  };
  bool is_good = true;
  for (const auto& [happened, error, is_bad] : kChecks) {
    if (!happened) continue;
    errors.count(error);
    is_good &= !is_bad;
  }
  return is_good;
}

bool AuxiliaryFrontEnd::parse_samples(const Frame& frame) {
  constexpr u64 kSpacing = 46'875;  // in ticks
  constexpr u32 kInWindows = kSampleFromAuxFrontEnd | kSampleInFirstWindow | kSampleInSecondWindow;
  constexpr u32 kSources[] = {0, kSampleSecondSourceSelected, kSampleFirstSourceSelected,
                              kSampleSecondSourceSelected | kSampleFirstSourceSelected};
  const u32 source = kSources[selection];
  record_.count = is_streaming() ? kAuxSampleCount : 0;
  if (!record_.count) std::ranges::fill(record_.samples, kelsund_record::Sample());
  const u32 common = source | (registers.get(kAuxStepsDisabled) ? 0 : u32{kSampleStepsEnabled});
  for (u32 i = 0; i < record_.count; ++i) {
    kelsund_record::Sample& sample = record_.samples[i];
    std::memcpy(&sample.measured, &frame.words[kAuxFrameSamplesIndex + i * sizeof(AuxSample) / sizeof(u16)],
                sizeof sample.measured);
    const AuxTag tag = sample.measured.full_tag();
    if (!tag.is_valid) return false;
    sample.time = frame.ticks() - (kAuxSampleCount - 1 - i) * kSpacing;
    sample.flags = common | (tag.is_in_windows ? kInWindows : kSampleFromAuxFrontEnd);
  }
  record_.single_sample = {};
  if (!is_measuring_once()) return true;
  record_.single_sample = {.time = frame.ticks(), .flags = source | kSampleFromAuxFrontEnd, .measured = {}};
  std::memcpy(&record_.single_sample.measured, &frame.words[kAuxFrameSingleSampleIndex],
              sizeof record_.single_sample.measured);
  if (AuxSingleSampleTag{record_.single_sample.measured.tag}.is_valid)
    record_.flags |= kKelsundHasSingleSample;
  return true;
}

bool AuxiliaryFrontEnd::build_record(const Frame& frame) {
  constexpr u32 kSecond = 0x8000'0000, kStreamScale = 0x200'0000;
  record_.time = frame.ticks();
  record_.flags &= kKelsundRestarted;
  if (frame.has_lost_time_sync()) record_.flags |= kKelsundTimeSyncLost;
  if (!parse_samples(frame)) return false;
  const AuxSampleRateSettings& settings = kAuxSampleRateSettings[rate];
  if (is_streaming()) {
    record_.first_scale = kStreamScale;
    record_.second_scale = kSecond / settings.step;
  } else if (is_measuring_once()) {
    record_.first_scale = record_.second_scale = kSecond / settings.period;
  }
  record_.range = static_cast<u8>(registers.get(kAuxRange));
  record_.filter = settings.filter;
  record_.shift = settings.shift;
  record_.value3 = static_cast<u8>(registers.get(kFirstAuxMeasurement.value3));
  record_.value6 = static_cast<u8>(registers.get(kFirstAuxMeasurement.value6));
  return true;
}

void AuxiliaryFrontEnd::process_frame(const Frame& frame) {
  if (!frames_.has_valid_checksums(frame.words)) {
    ignore(restart_if_failed(false));
    return;
  }
  if (kelsund_settings.sends_raw_frames && state_ != kOff) send_raw_frame(frame);
  const AuxStatus status = status_of(frame);
  // The first bad frame is ignored, since it may report errors from before the chip was set up.
  const bool is_good = check(status) || !std::exchange(has_ignored_bad_frame_, true);
  if (status.started && state_ != kOff) {
    errors.count(kAuxRestarts);
    has_restarted_ = true;
    on_state_lost();
  }
  if (state_ == kOff && status.started && status.can_start) {
    bring_up();
    return;
  }
  if (state_ == kOff || !is_good || !build_record(frame)) {
    restart();
    return;
  }
  update_state(status);
  kick_watchdog();
}

void AuxiliaryFrontEnd::record_queue_level(u32 max_queued, u32 rise) {
  errors.log[kAuxMaxQueuedFrames].raise_to(max_queued);
  errors.statistics[kAuxMaxQueuedFrames].count += rise;
}

bool AuxiliaryFrontEnd::process_next_frame() {
  if (!frames_.pop(&received_)) return false;
  process_frame(received_);
  return true;
}
