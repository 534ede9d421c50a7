#include "sense/variants/second_generation/bexite/bexite_pri.h"

#include <algorithm>
#include <utility>

#include "kernel/host/crashlog.h"
#include "kernel/time/timer.h"
#include "sense/front_ends/chebyshev_window.h"
#include "sense/front_ends/chip_link.h"
#include "sense/platform/devices.h"
#include "sense/platform/watchdog.h"
#include "sense/variants/second_generation/bexite/error_log.h"
#include "sense/variants/second_generation/bexite/supply.h"

BexiteState _bexite_pri_state;
_ksq_semaphore bexite_pri_request;
bool bexite_manual_mode;
BexiteTrims bexite_trims;
u8 bexite_startup_check = 1;
BexiteBatch bexite_pri_batch;

namespace {
constexpr u32 kCommandChannel = 3;
constexpr u32 kDone = 0, kFailed = 1;
constexpr u32 kWindowPort = 0xFC;
constexpr ChipField kTrimA{0, 0x15, 4, 4}, kTrimB{0, 0x16, 2, 6}, kStartMask{0, 0x30, 2, 3},
    kTrimsAreSet{0, 0x22, 14, 1}, kStartSteps{0, 0x24, 3, 1}, kNextStep{0, 0x27, 1, 1};

constinit ChipLink chip(sequencer, kCommandChannel, false);

BexiteClient clients[4];
u32 client_count;

struct Resource {
  bool is_active, shall_start, shall_stop;
};
Resource resources[kBexiteResources];
bool has_been_up;
bool has_written;   // what no frame has confirmed
bool apply_is_due;  // in manual mode
u32 stop_frames;
u32 watchdog = kNoWatchdog;

std::span<const BexiteClient> all_clients() { return std::span(clients).first(client_count); }

// A chip that does not understand is started again.
bool is_told(bool success) {
  if (success) return true;
  bexite_pri_count(kBadChecksums);
  bexite_pri_queue_drain();
  bexite_pri_reset();
  return false;
}
u32 result(bool success) { return success ? kDone : kFailed; }

// The host's own commands follow our changes.
bool send_batch() {
  BexiteBatch& batch = bexite_pri_batch;
  const LockGuard guard(batch.lock);
  const std::span<const u16> own(batch.words, batch.is_pending ? batch.count : 0);
  const bool is_alone = !own.empty() && batch.has_window;
  bool success = chip.send_changes(bexite_regs, is_alone ? std::span<const u16>() : own);
  if (is_alone) success &= chip.send_data(own[0], own.subspan(1));
  batch.clear();
  batch.has_window = false;
  return is_told(success);
}

bool bexite_pri_flush() {
  if (_bexite_pri_state == kBexiteReset) return false;
  bexite_pri_pending_service();
  has_written |= bexite_regs.has_changes();
  return bexite_manual_mode ? send_batch() : is_told(chip.send_changes(bexite_regs));
}
bool set(const ChipField& field, u32 value) {
  bexite_regs.set(field, value);
  return bexite_pri_flush();
}

// Those who are waiting for it are told when the first frame has come.
void bexite_pri_start() {
  if (!bexite_pri_flush()) return;
  for (Resource& resource : resources) resource.is_active |= std::exchange(resource.shall_start, false);
  bexite_regs.set(kBexiteRun, 1);
  _bexite_pri_state = kBexiteRunning;
  bexite_pri_burst_clear();
  if (bexite_pri_flush() && !bexite_manual_mode) bexite_pri_wdg_set(1);
}

void start_if_wanted() {
  if (_bexite_pri_state == kBexiteIdle && std::ranges::any_of(resources, &Resource::shall_start))
    bexite_pri_start();
}

// The chip runs as long as somebody measures.
void stop_if_wanted() {
  const bool ends =
      std::ranges::any_of(resources, &Resource::shall_stop) &&
      std::ranges::all_of(resources, [](const Resource& r) { return r.shall_stop || !r.is_active; });
  for (u32 i = 0; i < kBexiteResources; ++i) {
    if (!std::exchange(resources[i].shall_stop, false)) continue;
    resources[i].is_active = false;
    bexite_resource_changed[i] = true;
  }
  if (!ends || _bexite_pri_state != kBexiteRunning) return;
  bexite_regs.set(kBexiteRun, 0);
  _bexite_pri_state = kBexiteStopping;
}

void bexite_pri_dispatch() {
  const bool is_stable = !has_written && !(bexite_record.flags & bexite_frame_record::kRestarted);
  if (!bexite_manual_mode) {
    for (const BexiteClient& client : all_clients()) client.frame(&bexite_record, is_stable);
    bexite_record.flags &= ~u32{bexite_frame_record::kRestarted};
  }
  if ((bexite_manual_mode && !std::exchange(apply_is_due, false)) || _bexite_pri_state < kBexiteStopping)
    return;
  stop_if_wanted();
  if (bexite_pri_flush()) start_if_wanted();
}

bool send_window() {
  static constexpr auto kWindow = chebyshev_window(0x7FFF);
  static_assert(kWindow[0] == 21 && kWindow[1] == 12 && kWindow[12] == 100 && kWindow[127] == 0x7FFF);
  return is_told(chip.send_data(chip_command(kWritePort, kWindowPort), kWindow));
}

void set_trims() {
  bexite_regs.set(kTrimB, bexite_trims.b);
  bexite_regs.set(kTrimA, bexite_trims.a);
}

// After a reset the chip goes on with what it did.
void resume() {
  bexite_record.flags |= bexite_frame_record::kRestarted;
  if (bexite_regs.get(kBexiteRun)) {
    if (bexite_manual_mode) return;
    _bexite_pri_state = kBexiteRunning;
    for (u32 i = 0; i < kBexiteResources; ++i)
      resources[i].is_active |= bexite_regs.get(kBexiteSlotCount[i]) != 0;
    return bexite_pri_wdg_set(1);
  }
  bexite_pri_wdg_set(0);
  if (std::ranges::any_of(resources, &Resource::shall_start)) return bexite_pri_start();
  for (Resource& resource : resources) resource = {};
  if (bexite_manual_mode) return;
  bexite_record.flags |= bexite_frame_record::kFirstConfigured | bexite_frame_record::kSecondConfigured;
  bexite_pri_dispatch();
}

void bexite_pri_configure() {
  if (bexite_manual_mode) {
    bexite_regs.load_defaults();
    bexite_pri_set_slot_count(0, 6);
    bexite_pri_set_slot_count(1, 2);
  }
  bexite_regs.touch_all();
  set_trims();
  bexite_regs.set(kBexiteStart, 0x1C);
  bexite_regs.set(bexite_register(0x30), 0x1F);
  for (const u8 address : {0x22, 0x24, 0x27}) bexite_regs.set(bexite_register(address), 0);
  if (!send_window() || !bexite_pri_flush()) return;
  _bexite_pri_state = kBexiteIdle;
  if (std::exchange(has_been_up, true)) return resume();
  bexite_pri_wdg_set(0);
  for (const BexiteClient& client : all_clients()) client.restart();
  ignore(KSQ_semaphore_signal(&bexite_pri_request));  // an idle chip sends no frames, but somebody may wait
}

void come_up(u16 status) {
  constexpr u32 kStatus = 0x2C;
  constexpr u16 kClearTwice[] = {chip_command(kWriteRegisters, kStatus), 4, 0, 0, 0, 0,
                                 chip_command(kWriteRegisters, kStatus), 4};
  {
    const LockGuard guard(bexite_pri_batch.lock);
    bexite_pri_batch.clear();
  }
  if (!(status & kBexiteReady)) return bexite_pri_reset();
  if (!is_told(chip.write(kStatus, status) && chip.send(kClearTwice))) return;
  bexite_regs.note(kBexiteStatus, 0);
  _bexite_pri_state = kBexiteBadTrims;
  if (!bexite_startup_check) return bexite_pri_configure();
  if (bexite_trims.a > BexiteTrims::kLargestA || bexite_trims.b > BexiteTrims::kLargestB) return;
  bexite_regs.set(kBexiteStart, 0x1F);
  if (!set(kStartMask, 0)) return;
  set_trims();
  if (bexite_pri_flush() && set(kTrimsAreSet, 1) && set(kStartSteps, 1)) _bexite_pri_state = kBexiteFirstStep;
}

// The chip confirms each step by a bit of its own, from bit 2 on.
void take_step(u16 confirmed) {
  const u32 step = _bexite_pri_state - kBexiteFirstStep;
  bexite_regs.note(kBexiteStart, confirmed);
  if (!(confirmed >> (2 + step) & 1)) return bexite_pri_reset();
  if (_bexite_pri_state == kBexiteLastStep) return bexite_pri_configure();
  if (set(kNextStep, !step)) _bexite_pri_state = static_cast<BexiteState>(_bexite_pri_state + 1);
}

// A chip that never confirms is taken to have stopped.
void await_stop() {
  constexpr u32 kPatience = 32;
  constexpr u32 kConfirmed = bexite_frame_record::kFirstConfigured | bexite_frame_record::kSecondConfigured;
  if (!BexiteSampleWord{bexite_record.samples[0].word}.is_configured) {
    if (++stop_frames <= kPatience) return bexite_pri_dispatch();
    bexite_pri_count(kMissingStops);
    bexite_record.flags |= kConfirmed;
  }
  stop_frames = 0;
  if (!bexite_manual_mode) bexite_pri_wdg_set(0);
  _bexite_pri_state = kBexiteIdle;
  bexite_pri_dispatch();
}
}  // namespace

bool bexite_pri_open() {
  bexite_regs.load_defaults();
  bexite_pri_frame_parse(nullptr, true);
  return chip.start() && chip.enable(true);
}

void bexite_pri_reset() {
  constexpr u64 kOffTime = 31;  // microseconds
  _bexite_pri_state = kBexiteReset;
  bexite_pri_reset_line_set(0, 0);
  _ksq_delay_ticks(_ksq_timer_us_to_ticks(kOffTime));
  bexite_pri_reset_line_set(0, 1);
  bexite_pri_frame_parse(nullptr, true);
}

void bexite_pri_state_step(const BexiteFrame& frame) {
  if (bexite_sample(frame, 0).is_configured) has_written = false;
  switch (_bexite_pri_state) {
    case kBexiteReset: return come_up(frame.words[kBexiteStatusWord]);
    case kBexiteFirstStep ... kBexiteLastStep: return take_step(frame.words[kBexiteStartWord]);
    case kBexiteStopping: return await_stop();
    case kBexiteRunning: return bexite_pri_dispatch();
    case kBexiteBadTrims:
    case kBexiteIdle: return;
    default: KSQ_abort("[bexite_pri]: state machine unexpected state %d", _bexite_pri_state);
  }
}

void bexite_pri_serve_request() {
  if (_bexite_pri_state == kBexiteIdle && bexite_pri_flush()) start_if_wanted();
  for (const BexiteClient& client : all_clients())
    if (client.request) client.request();
}

// A chip that is not up starts when it is.
u32 bexite_pri_request_start(u32 resource) {
  resources[resource].shall_stop = false;
  if (_bexite_pri_state != kBexiteRunning)
    resources[resource].shall_start = true;
  else if (!std::exchange(resources[resource].is_active, true) && !resource)
    bexite_pri_burst_clear();
  ignore(KSQ_semaphore_signal(&bexite_pri_request));
  return result(_bexite_pri_state > kBexiteLastStep);
}

u32 bexite_pri_request_stop(u32 resource) {
  resources[resource].shall_start = false;
  if (resources[resource].is_active) resources[resource].shall_stop = true;
  return result(_bexite_pri_state > kBexiteLastStep);
}

u32 bexite_pri_apply() {
  if (_bexite_pri_state < kBexiteIdle) return kFailed;
  apply_is_due = true;
  ignore(KSQ_semaphore_signal(&bexite_pri_request));
  return kDone;
}

u32 bexite_pri_reg_write(u16 value, u32 address) { return result(is_told(chip.write(address, value))); }
u32 bexite_pri_reg_read(u16* out, u32 address, u32 count) {
  constexpr u32 kRegisters = 256;
  if (!count || address + count > kRegisters) return kFailed;
  return result(is_told(chip.read(address, {out, count})));
}
u32 bexite_pri_window_read(std::span<u16, 256> window) {
  return result(is_told(chip.read_port(kWindowPort, window)));
}

bool bexite_pri_add_client(const BexiteClient& client) {
  if (client_count == std::size(clients)) return false;
  clients[client_count++] = client;
  return true;
}

void bexite_pri_wdg_set(u32 on) { wdg_set_active(watchdog, on); }
void bexite_pri_wdg_kick() { wdg_kick(watchdog); }

static void bexite_pri_wdg_expired(u32 id) {
  if (id != watchdog || bexite_manual_mode) return;
  bexite_pri_count(kSilences);
  bexite_pri_reset();  // and again, if that does not help
}

void bexite_pri_begin_watch() {
  constexpr wdg_config kWatchdog{
      .limit = 20, .expired = bexite_pri_wdg_expired, .name = {'b', 'e', 'x', 'i', '_', 'p', 'r', 'i'}};
  watchdog = wdg_register(&kWatchdog);
}
