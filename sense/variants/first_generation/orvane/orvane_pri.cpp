#include "sense/variants/first_generation/orvane/orvane_pri.h"

#include <algorithm>
#include <utility>

#include "kernel/threads/thread.h"
#include "kernel/time/timer.h"
#include "sense/front_ends/chebyshev_window.h"
#include "sense/platform/devices.h"
#include "sense/platform/watchdog.h"
#include "sense/variants/first_generation/orvane/registers.h"
#include "sense/variants/first_generation/orvane/saturation.h"

OrvaneState _orvane_pri_state;
_ksq_semaphore orvane_pri_request;
OrvaneOverrides orvane_pri_overrides;
OrvaneBatch orvane_pri_batch;
bool orvane_pri_configuration_changed;

namespace {
constexpr u32 kCommandChannel = 3, kPowerPin = 71;
constexpr u32 kDone = 0, kFailed = 1;
constinit ChipLink chip(sequencer, kCommandChannel, true);

u16 values[kOrvaneRegisters.size()];
bool changed[kOrvaneRegisters.size()];

bool wants_start, wants_stop;
enum { kNever, kByUs, kByItself } last_reset;
u32 unconfirmed_frames;
u32 watchdog = kNoWatchdog;

OrvaneClient clients[4];
u32 client_count;

u32 result(bool success) { return success ? kDone : kFailed; }

// A chip that answers wrongly is started again.
u32 checked(bool is_answered) {
  if (is_answered) return kDone;
  orvane_pri_count(kBadChecksums);
  orvane_pri_queue_drain();
  orvane_pri_reset();
  return kFailed;
}
}  // namespace

constinit ChipRegisters orvane_pri_registers(kOrvaneRegisters, values, changed);

bool orvane_pri_command_start() {
  orvane_pri_registers.load_defaults();
  return chip.start() && chip.enable(true);
}

bool orvane_pri_dev_call(u32 channel, u32 on) {
  return _ksq_scm_enable_channel(&sequencer, channel, on) != KSQ_ST_OK;
}

u32 orvane_pri_cmd_send(const u16* words, u32 count) { return checked(chip.send({words, count})); }
u32 orvane_pri_reg_write(u16 value, u32 address) { return checked(chip.write(address, value)); }
u32 orvane_pri_reg_write_rec(const OrvaneWrite& record) {
  return checked(chip.write(u32{record.page} << 8 | record.address, record.value));
}
u32 orvane_pri_reg_read(u16* out, u32 page, u32 start, u32 count) {
  constexpr u32 kMost = 512;
  if (!count || start + count > kMost) return kFailed;
  return checked(chip.read(page << 8 | start, {out, count}));
}
u32 orvane_pri_port_read(u16* out, u32 address, u32 count) {
  return checked(chip.read_port(address, {out, count}));
}

// The chip has a second set of registers behind three of the first.
u32 orvane_pri_indirect_write(u8 address, u8 data) {
  constexpr u32 kAddress = 0x30, kData = 0x31, kResult = 0x32, kLooks = 9;
  constexpr u64 kPause = 200;
  constexpr u16 kDone = 4;
  if (orvane_pri_reg_write(static_cast<u16>((address << 8) + 0x44), kAddress) ||
      orvane_pri_reg_write(data, kData))
    return kFailed;
  u16 answer = 0;
  for (u32 i = 0; i < kLooks && !answer; ++i) {
    KSQ_scheduler_pause(kPause);
    if (orvane_pri_reg_read(&answer, 0, kResult, 1)) return kFailed;
  }
  return answer == kDone ? orvane_pri_reg_write(kDone, kResult) : kFailed;
}

void orvane_pri_defaults_load() { orvane_pri_registers.load_defaults(); }

bool orvane_pri_rev1_check() {
  constexpr u32 kRevision = 0xE9;
  static u16 revision;
  if (!revision) orvane_pri_reg_read(&revision, 0, kRevision, 1);
  return revision == 1;
}

// What the host has put into the batch follows our own changes.
u32 orvane_pri_flush(bool* notify, bool force) {
  if (_orvane_pri_state == kOrvaneOff) return kFailed;
  orvane_pri_enable_sync();
  if (force) orvane_pri_registers.touch_all();
  if (notify && orvane_pri_registers.has_changes()) *notify = true;
  OrvaneBatch& batch = orvane_pri_batch;
  const LockGuard guard(batch.lock);
  const bool has_batch = orvane_pri_overrides.is_direct && batch.is_pending;
  const std::span<const u16> own(batch.words, has_batch ? batch.count : 0);
  if (own.empty() && !orvane_pri_registers.has_changes()) return kDone;
  const u32 status = checked(chip.send_changes(orvane_pri_registers, own));
  if (has_batch) batch.clear();
  return status;
}

u32 orvane_pri_power_set(u32 on) { return result(always_on_pins.set_level(kPowerPin, on) == KSQ_ST_OK); }

void orvane_pri_reset() {
  constexpr u64 kOffTime = 31;
  _orvane_pri_state = kOrvaneOff;
  last_reset = kByUs;
  orvane_pri_power_set(0);
  _ksq_delay_ticks(_ksq_timer_us_to_ticks(kOffTime));
  orvane_pri_power_set(1);
  orvane_pri_frame_cache_reset();
  orvane_pri_count(kResets);
}

void orvane_pri_note_restart() {
  _orvane_pri_state = kOrvaneOff;
  last_reset = kByItself;
  orvane_pri_frame_cache_reset();
  orvane_pri_wdg_set(0);
  orvane_pri_count(kUnexpectedRestarts);
}

// Of a start and a stop that are both waiting, the later one holds.
u32 orvane_pri_request_start() {
  wants_stop = false;
  if (_orvane_pri_state >= kOrvaneStarting || wants_start) return kDone;
  if (_orvane_pri_state == kOrvaneOff) return kFailed;
  wants_start = true;
  ignore(KSQ_semaphore_signal(&orvane_pri_request));
  return kDone;
}

u32 orvane_pri_request_stop() {
  wants_start = false;
  if (_orvane_pri_state == kOrvaneOff) return kFailed;
  if (_orvane_pri_state >= kOrvaneStarting) wants_stop = true;
  return kDone;
}

u32 orvane_pri_apply() {
  if (_orvane_pri_state == kOrvaneIdle) return orvane_pri_flush(&orvane_pri_configuration_changed, false);
  if (_orvane_pri_state < kOrvaneIdle) return kFailed;
  orvane_pri_overrides.apply_pending = true;
  return kDone;
}

namespace {
bool send_window() {
  static constexpr auto kWindow = chebyshev_window(0xFFFF);
  static_assert(kWindow[1] == 0x18 && kWindow[2] == 0x1F && kWindow[5] == 0x3C && kWindow[127] == 0xFFFF);
  constexpr u16 kWriteWindow = 0xF1 << 8 | kWritePort;
  return chip.send_data(kWriteWindow, kWindow);
}

bool set_first_revision_up() {
  constexpr u16 kSettings[] = {select_page(4), chip_command(kWriteRegisters, 0x52), 0x0640,
                               chip_command(kWriteRegisters, 0x42), 0x0001};
  constexpr u16 kLast[] = {select_page(4), chip_command(kWriteRegisters, 0x40), 0x00BB};
  if (orvane_pri_cmd_send(kSettings, std::size(kSettings))) return false;
  KSQ_scheduler_pause(180'000);
  if (orvane_pri_cmd_send(kLast, std::size(kLast))) return false;
  KSQ_scheduler_pause(20'000);
  return true;
}

bool set_chip_up() {
  constexpr u32 kBringUp = 0x2E;
  constexpr struct {
    u8 address, data;
    u32 pause;  // microseconds
  } kSteps[] = {{0xF1, 0x9A, 0}, {0x9F, 0x11, 10'000}, {0x9F, 0x10, 0},
                {0x9F, 0x12, 5}, {0x9F, 0x13, 0},      {0x9F, 0x00, 0}};
  if (orvane_pri_reg_write(0x0C00, kBringUp)) return false;
  for (const auto& [address, data, pause] : kSteps) {
    if (orvane_pri_indirect_write(address, data)) return false;
    if (pause) KSQ_scheduler_pause(pause);
  }
  return orvane_pri_reg_write(0x0800, kBringUp) == kDone;
}

void tell_clients_of_restart() {
  for (const OrvaneClient& client : std::span(clients).first(client_count))
    if (client.restart) client.restart();
}

// The chip has started: it gets its settings, and goes on if it was running.
void bring_up() {
  orvane_pri_batch.clear();
  if (!(orvane_pri_registers.get(kOrvaneStatus) & kOrvaneStarted)) {
    orvane_pri_count(kMissingStarts);
    return orvane_pri_reset();
  }
  orvane_pri_registers.note(kOrvaneStatus, 0);
  _orvane_pri_state = kOrvaneIdle;
  if (orvane_pri_overrides.is_direct) orvane_pri_defaults_load();
  if (!send_window() || (orvane_pri_rev1_check() && !set_first_revision_up()) || !set_chip_up() ||
      orvane_pri_flush(nullptr, true)) {
    orvane_pri_count(kFailedBringUps);
    return orvane_pri_reset();
  }
  if (last_reset == kNever) {
    tell_clients_of_restart();
    // An idle chip sends no frames, but somebody may have been waiting for it.
    return ignore(KSQ_semaphore_signal(&orvane_pri_request));
  }

  orvane_pri_frame.flags |= kOrvaneRestarted;
  if (orvane_pri_registers.get(kOrvaneRun)) {
    if (orvane_pri_overrides.is_direct) return;
    _orvane_pri_state = kOrvaneRunning;
    return orvane_pri_wdg_set(1);
  }
  if (wants_start) return ignore(KSQ_semaphore_signal(&orvane_pri_request));
  if (orvane_pri_overrides.is_direct) return;
  orvane_pri_frame.flags |= kOrvaneConfigured;
  orvane_pri_frame_done();
}

// The chip has stopped when a frame says so. One that never does is taken to have.
void await_stop() {
  constexpr u32 kPatience = 22;
  if (orvane_pri_frame.flags & kOrvaneWithoutFrame) return;
  const bool is_confirmed = orvane_pri_frame.flags & kOrvaneConfigured;
  if (!is_confirmed && ++unconfirmed_frames < kPatience) return;
  if (!is_confirmed) orvane_pri_count(kUnconfirmedStops);
  unconfirmed_frames = 0;
  wants_stop = false;
  _orvane_pri_state = kOrvaneIdle;
  if (!orvane_pri_overrides.is_direct) orvane_pri_wdg_set(0);
}

void run(bool on) {
  orvane_pri_registers.set(kOrvaneRun, on);
  _orvane_pri_state = on ? kOrvaneStarting : kOrvaneStopping;
  orvane_pri_enable_sync();
  if (on) orvane_pri_sat_monitor_reset();
}
}  // namespace

void orvane_pri_state_step() {
  if (_orvane_pri_state == kOrvaneOff) {
    if (!(orvane_pri_frame.flags & kOrvaneWithoutFrame)) bring_up();
    return;
  }
  if (_orvane_pri_state == kOrvaneStopping) await_stop();
  if (_orvane_pri_state == kOrvaneStarting && !(orvane_pri_frame.flags & kOrvaneWithoutFrame)) {
    _orvane_pri_state = kOrvaneRunning;
    wants_start = false;
    if (!orvane_pri_overrides.is_direct) orvane_pri_wdg_set(1);
  }
  orvane_pri_frame_done();
}

void orvane_pri_serve_request() {
  orvane_pri_frame.flags |= kOrvaneWithoutFrame;
  orvane_pri_state_step();
  orvane_pri_frame.flags &= ~u32{kOrvaneWithoutFrame};
  for (const OrvaneClient& client : std::span(clients).first(client_count))
    if (client.request) client.request();
}

void orvane_pri_frame_done() {
  OrvaneFrame& frame = orvane_pri_frame;
  OrvaneOverrides& overrides = orvane_pri_overrides;
  if (orvane_pri_configuration_changed || frame.flags & kOrvaneRestarted) frame.flags |= kOrvaneChanged;
  if (!overrides.is_direct && !(frame.flags & kOrvaneWithoutFrame))
    for (const OrvaneClient& client : std::span(clients).first(client_count))
      if (client.frame) client.frame(&frame);
  if ((!overrides.is_direct || overrides.apply_pending) && _orvane_pri_state >= kOrvaneIdle) {
    if (wants_start && _orvane_pri_state < kOrvaneStarting)
      run(true);
    else if (wants_stop && _orvane_pri_state >= kOrvaneStarting)
      run(false);
    orvane_pri_flush(&orvane_pri_configuration_changed, false);
    overrides.apply_pending = false;
  }
  frame.flags &= ~u32{kOrvaneRestarted | kOrvaneChanged | kOrvaneWithoutFrame};
}

bool orvane_pri_add_client(const OrvaneClient& client) {
  if (client_count == std::size(clients)) return false;
  clients[client_count++] = client;
  return true;
}

void orvane_pri_wdg_set(u32 on) { wdg_set_active(watchdog, on); }
void orvane_pri_wdg_kick() { wdg_kick(watchdog); }

void orvane_pri_wdg_expired(u32 id) {
  if (id != watchdog || orvane_pri_overrides.is_direct) return;
  orvane_pri_count(kSilences);
  orvane_pri_reset();
  orvane_pri_wdg_set(0);
}

void orvane_pri_begin_watch() {
  constexpr wdg_config kWatchdog{.limit = 20, .expired = orvane_pri_wdg_expired, .name = "orv_pri"};
  watchdog = wdg_register(&kWatchdog);
}
