#include "sense/variants/first_generation/orvane/front_end.h"

#include <utility>

#include "kernel/core/interrupts.h"
#include "sense/optical/reports.h"

namespace {
void send_raw_frame(const OrvaneReading& frame) {
  static OrvaneRawFrame report;
  report.counter = frame.counter;
  report.time = frame.time;
  std::ranges::copy(frame.status, report.status);
  std::ranges::copy(frame.samples, report.samples);
  std::ranges::copy(frame.monitors, report.monitors);
  optical_iface_send(&report, sizeof report);
}
}  // namespace

bool OrvaneFrontEnd::start(u32 watchdog) {
  constexpr u32 kQueuedFrames = 21;
  set_watchdog_number(watchdog);
  registers.load_defaults();
  return frames_.start(kQueuedFrames) && chip_.start();
}

bool OrvaneFrontEnd::add_client(const OrvaneClient& client) {
  if (client_count_ == std::size(clients_)) return false;
  clients_[client_count_++] = client;
  return true;
}

// Functions for other threads than the front end's own thread.

CommStatus OrvaneFrontEnd::request_start() {
  is_light_requested_ = true;  // also takes effect if the chip is restarting
  if (state() == kOff) return CommStatus::failed;
  if (!is_measuring()) wake();
  return CommStatus::ok;
}

CommStatus OrvaneFrontEnd::request_stop() {
  is_light_requested_ = false;
  return ok_if(state() != kOff);
}

CommStatus OrvaneFrontEnd::apply_settings() {
  if (state() < kIdle) return CommStatus::failed;
  if (state() == kIdle) return orvane_pri_flush();
  apply_pending = true;
  return CommStatus::ok;
}

void OrvaneFrontEnd::count(Fault fault) {
  switch (fault) {
    case Fault::restart: errors.count(kResets); break;
    case Fault::timeout: errors.count(kFrameTimeouts); break;
    // The frame queue itself counts overflows in the error log.
    case Fault::overflow: errors.count_in_statistics(kQueueOverflows); break;
  }
}

CommStatus OrvaneFrontEnd::restart_if_failed(bool is_answered) {
  if (!is_answered) restart();
  return ok_if(is_answered);
}

CommStatus OrvaneFrontEnd::read_registers(u32 page, u32 first, std::span<u16> values) {
  constexpr u32 kMax = 512;
  if (values.empty() || first + values.size() > kMax) return CommStatus::failed;
  return restart_if_failed(chip_.read(page << 8 | first, values));
}
CommStatus OrvaneFrontEnd::read_port(u32 port, std::span<u16> values) {
  return restart_if_failed(chip_.read_port(port, values));
}

// Sends the commands that the host has queued, then the changed registers, so that the host's settings are in force
// when the chip starts to measure.
CommStatus OrvaneFrontEnd::orvane_pri_flush() {
  if (state() == kOff) return CommStatus::failed;
  saturation.orvane_pri_enable_sync(is_measuring());
  is_changing_ |= std::exchange(has_new_settings, false) && registers.has_changes();
  const LockGuard guard(batch.lock);
  if (!is_direct) return restart_if_failed(chip_.send_changes(registers));
  const bool fits = batch.add_changes(registers);
  const bool is_answered = !fits || !batch.count || chip_.orvane_pri_cmd_send(batch.list());
  batch.clear();
  return fits ? restart_if_failed(is_answered) : CommStatus::failed;
}

// Writes the changed registers, without which the chip would neither start nor stop. If they do not fit into one list
// with the host's commands, the first flush fails and drops the commands. The second flush then sends the registers.
bool OrvaneFrontEnd::write_settings() {
  return orvane_pri_flush() == CommStatus::ok || orvane_pri_flush() == CommStatus::ok;
}

// Functions that start, restart and stop the chip.

void OrvaneFrontEnd::orvane_pri_frame_cache_reset() {
  settings_ = {};
  last_frame_ = kNoFrame;
  is_changing_ = must_stop_again_ = false;
}

void OrvaneFrontEnd::power_cycle() {
  chip_.restart();
  state_ = kOff;
  orvane_pri_frame_cache_reset();
}

// Sends the settings to the chip after it has started, and resumes measuring if light is wanted.
void OrvaneFrontEnd::bring_up() {
  batch.clear();
  read_back.clear_values();
  if (is_direct) {
    registers.load_defaults();
    is_light_requested_ = false;
  }
  const bool measures = is_light_requested_;  // the host can change its request meanwhile
  registers.set(kOrvaneRunBit, measures);
  // Saturation is normal for some time after the LEDs are switched on again. This call ends the monitoring, so that
  // this time begins anew when orvane_pri_flush() resumes the monitoring.
  saturation.orvane_pri_enable_sync(false);
  state_ = measures ? kStarting : kIdle;
  const bool is_set_up = chip_.configure();
  // In direct mode, the host may already have applied its settings during the set-up. They must follow it.
  registers.mark_all_changed();
  if (!is_set_up || !write_settings()) {
    errors.count(kFailedBringUps);
    restart();
    return;
  }
  if (!std::exchange(has_been_up_, true)) {
    for (const OrvaneClient& client : clients())
      if (client.on_restart) client.on_restart();
    wake();  // serves the requests that clients made before the start
    return;
  }
  record_.time = reading_.time;
  record_.flags = kOrvaneRestarted;
  if (state_ == kStarting) return;
  // A measuring chip reports its new configuration with the next frame, but an idle chip sends no frames.
  record_.flags |= kOrvaneConfigured;
  notify_clients();
  write_pending_settings();
}

// Updates the state after a frame. `is_configured`: the frame confirms that the chip has applied its latest settings,
// so a stopping chip has stopped. If `kTimeout` frames arrive without this confirmation, the state becomes idle
// nevertheless, and the chip is told to stop again.
void OrvaneFrontEnd::update_state(bool is_configured) {
  constexpr u32 kTimeout = 22;
  if (state_ == kStarting) state_ = kRunning;
  if (state_ != kStopping || (!is_configured && ++unconfirmed_frames_ < kTimeout)) return;
  must_stop_again_ = !is_configured;
  if (must_stop_again_) errors.count(kUnconfirmedChipStops);
  unconfirmed_frames_ = 0;
  state_ = kIdle;
}

void OrvaneFrontEnd::notify_clients() {
  if (is_changing_ || record_.flags & kOrvaneRestarted) record_.flags |= kOrvaneSettingsPending;
  for (const OrvaneClient& client : clients())
    if (client.on_frame && !is_direct) client.on_frame(record_);
  record_.flags = 0;
}

// Called between two frames: writes new settings to the chip, and starts or stops it.
void OrvaneFrontEnd::write_pending_settings() {
  if (state() < kIdle) return;
  // The host can request the next write while this one is being sent.
  if (!std::exchange(apply_pending, false) && is_direct) return;
  bool measures, changes;
  {
    // The effect of the host's next request depends on the state, so it must not arrive between these lines.
    const InterruptGuard guard;
    measures = is_light_requested_;
    changes = std::exchange(must_stop_again_, false) || measures != is_measuring();
    if (changes) state_ = measures ? kStarting : kStopping;
  }
  if (changes) {
    registers.set(kOrvaneRunBit, measures);
    if (measures) saturation.orvane_pri_sat_monitor_reset();
  }
  write_settings();
}

// Functions that process the received frames.

void OrvaneFrontEnd::inject_faults() {
  const auto is_due = [](u8& left) { return left && left--; };
  if (is_due(injections.status12)) reading_.status[0] |= 1 << 12;
  const bool saturates = is_due(injections.saturation), errs = is_due(injections.tag8);
  if (!saturates && !errs) return;
  const OrvaneSettings::SlotPattern& pattern = settings_.at(reading_.first().position);
  for (OrvaneSample& sample : pattern.of(reading_.samples)) {
    OrvaneTag tag{sample.tag};
    if (saturates && settings_.slots[pattern.slots[tag.entry]].is_monitored) tag.saturated = 1;
    if (errs) tag.error8 = 1;
    sample.tag = tag.word;
  }
}

bool OrvaneFrontEnd::is_repeated_frame() {
  const u32 frame = reading_.counter | u32{reading_.first().position} << 16;
  return std::exchange(last_frame_, frame) == frame;
}

// Updates the driver's state if the frame shows that the chip has restarted, or that new settings are in force.
void OrvaneFrontEnd::update_chip_state() {
  if (reading_.has_started() && state_ != kOff) {
    errors.count(kUnexpectedRestarts);
    state_ = kOff;
    orvane_pri_frame_cache_reset();
  }
  if (state_ != kOff && reading_.first().configured) {
    settings_.refresh(registers);
    is_changing_ = false;
  }
}

void OrvaneFrontEnd::process_frame(const OrvaneRawWords& received) {
  if (!frames_.has_valid_checksums(received.words)) {
    errors.count(kBadChecksums);
    restart();
    return;
  }
  reading_.parse(received);
  if (sends_raw_frames && state_ != kOff) send_raw_frame(reading_);
  update_chip_state();
  inject_faults();
  constexpr u16 kStatus6Bit = 1 << 6;  // without meaning in the first revision
  if (reading_.status[0] & kStatus6Bit && chip_.is_first_revision()) reading_.status[0] &= ~kStatus6Bit;
  const bool is_checked = state_ >= kIdle;
  bool is_good = reading_.check_status(errors, is_checked);
  // Frames that were measured before the chip had its settings are ignored.
  if (state_ != kOff && !settings_.are_known) return;

  if (is_checked)
    is_good &= reading_.check_samples(errors, settings_, saturation.is_saturation_expected(reading_.time)) ||
               is_direct;
  // The first frame of all may still report faults from before the chip was switched on.
  const bool is_first = !std::exchange(has_received_, true);
  if (!is_good && !is_first) {
    restart();
    return;
  }
  // Frames that report the chip's stop or restart are not checked. They count as unsaturated, which ends a reported
  // saturation.
  saturation.update(is_checked && settings_.has_monitored_slot(reading_.first().position),
                    state_ == kRunning);
  if (state_ != kOff) {
    deliver_frame();
  } else if (reading_.has_started()) {
    bring_up();
  } else {
    errors.count(kFramesWithoutStart);
    restart();
  }
}

// Passes the frame to the clients, and writes new settings for the next frames. Ignores a repeated frame.
void OrvaneFrontEnd::deliver_frame() {
  if (state_ == kStarting) last_frame_ = kNoFrame;
  if (state_ >= kIdle && is_repeated_frame()) {
    errors.count(kDuplicateFrames);
    return;
  }

  reading_.fill_record(settings_, record_);
  if (reading_.first().configured) record_.flags |= kOrvaneConfigured;
  update_state(reading_.first().configured);
  notify_clients();
  write_pending_settings();
  kick_watchdog();
}

void OrvaneFrontEnd::handle_request() {
  write_pending_settings();
  for (const OrvaneClient& client : clients())
    if (client.on_request) client.on_request();
}

bool OrvaneFrontEnd::process_next_frame() {
  if (!frames_.pop(&received_)) return false;
  process_frame(received_);
  return true;
}
