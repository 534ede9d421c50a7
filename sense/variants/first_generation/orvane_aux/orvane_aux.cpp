#include "sense/variants/first_generation/orvane_aux/orvane_aux.h"

#include <algorithm>

#include "kernel/time/timer.h"
#include "sense/front_ends/chebyshev_window.h"
#include "sense/platform/devices.h"
#include "sense/platform/watchdog.h"

AuxState _orvane_aux_state;
bool orvane_aux_is_direct;
Saturating _orvane_aux_error_log[kAuxErrors], orvane_aux_statistics[kAuxErrors];
u16 orvane_aux_coefficients[kAuxCoefficients];

namespace {
constexpr u32 kCommandChannel = 0, kPowerPin = 71, kRegisterCount = 256, kPages = 2;
constexpr u16 kCoefficientPort = 0xF2;
enum Result : u32 { kDone, kFailed, kBadArgument, kWrongState = 4, kBusy };

constinit ChipLink link(sequencer, kCommandChannel, true);
u32 watchdog = kNoWatchdog;

// What the chip was doing when it was lost.
struct {
  bool is_valid;
  AuxState state;
} parked;
bool has_restarted;

u32 result(bool success) { return success ? kDone : kFailed; }
u32 checked(bool success) {
  if (!success) {
    orvane_aux_count(kAuxBadChecksums);
    orvane_aux_reset();
  }
  return result(success);
}

void watch(bool on) {
  if (!orvane_aux_is_direct) orvane_aux_wdg_set(on);
}

u32 start(AuxState state, AuxRunMode mode) {
  _orvane_aux_state = state;
  orvane_aux_registers.set(kAuxRunMode, mode);
  if (orvane_aux_flush()) return kFailed;
  watch(true);
  return kDone;
}

u32 stop(AuxState state) {
  _orvane_aux_state = state;
  if (orvane_aux_reg_write(kAuxRunMode, kAuxStopped)) return kFailed;
  watch(true);
  return kDone;
}

AuxState take_parked() {
  const AuxState state = parked.is_valid ? parked.state : kAuxIdle;
  parked.is_valid = false;
  return state;
}

void resume(kelsund_record& record, const AuxClients& clients) {
  record.flags |= kKelsundRestarted;
  switch (take_parked()) {
    case kAuxStartsStream:
    case kAuxStreams: return void(orvane_aux_start_a());
    case kAuxMeasuresSingly: return void(orvane_aux_start_b());
    case kAuxStopsStream:
    case kAuxStopsMeasuring: return clients.record();  // nothing more is to come
    default: return;
  }
}

void bring_up(kelsund_record& record, AuxStatus status, const AuxClients& clients) {
  if (!status.started || !status.can_start) return orvane_aux_reset();
  _orvane_aux_state = kAuxIdle;
  if (orvane_aux_is_direct) {
    orvane_aux_registers.load_defaults();
    parked.is_valid = false;
  }
  orvane_aux_registers.set(kAuxRunMode, kAuxStopped);
  if (orvane_aux_flush(true) || orvane_aux_coeff_upload()) return;
  has_restarted ? resume(record, clients) : clients.restart();
}

void follow_start(AuxStatus status) {
  if (!status.begins_stream) return orvane_aux_reset();
  _orvane_aux_state = kAuxStreams;
}

void follow_stop(bool is_last, const AuxClients& clients) {
  if (is_last) {
    _orvane_aux_state = kAuxIdle;
    watch(false);
  }
  clients.record();
}
}  // namespace

void orvane_aux_count(AuxError error) {
  ++_orvane_aux_error_log[error];
  ++orvane_aux_statistics[error];
}

u32 orvane_aux_request(u32 kind) {
  const AuxState state = _orvane_aux_state;
  const auto start_as = [&](AuxState starts, AuxState runs, u32 (*start)()) -> u32 {
    if (state == kAuxOff || state == kAuxStopsStream || state == kAuxStopsMeasuring) return kBusy;
    if (state == starts || state == runs) return kDone;
    return state == kAuxIdle ? start() : kFailed;
  };
  switch (kind) {
    case kAuxStop:
      if (state == kAuxStreams) return stop(kAuxStopsStream);
      if (state == kAuxMeasuresSingly) return stop(kAuxStopsMeasuring);
      return state == kAuxOff || state == kAuxStartsStream || state == kAuxUnused ? kBusy : kDone;
    case kAuxStartStream: return start_as(kAuxStartsStream, kAuxStreams, orvane_aux_start_a);
    case kAuxStartSingle: return start_as(kAuxUnused, kAuxMeasuresSingly, orvane_aux_start_b);
    default: return kFailed;
  }
}

u32 orvane_aux_start_a() { return start(kAuxStartsStream, kAuxStream); }
u32 orvane_aux_start_b() { return start(kAuxMeasuresSingly, kAuxSingle); }

u32 orvane_aux_mode_set(u32 mode, u32 value) {
  constexpr u32 kLargest = 31, kSteps[] = {3, 5};
  if (value > kLargest) return kBadArgument;
  if (mode >= 2) {
    if (_orvane_aux_state != kAuxIdle) return kWrongState;
    orvane_aux_registers.set(kAuxStepOff, mode == 3);
  } else {
    if (_orvane_aux_state != kAuxStreams) return kWrongState;
    orvane_aux_registers.set(kAuxStepValue, value);
    orvane_aux_registers.set(kAuxStepMode, kSteps[mode]);
  }
  return orvane_aux_flush();
}

u32 orvane_aux_flush(bool force) {
  if (force) orvane_aux_registers.touch_all();
  if (!orvane_aux_registers.has_changes()) return kFailed;
  return checked(link.send_changes(orvane_aux_registers));
}

// By itself, whatever else has changed. A register that could not be written goes out with the next changes.
u32 orvane_aux_reg_write(const ChipField& field, u32 value) {
  orvane_aux_registers.note(field, value);
  const u32 place = u32{field.page} << 8 | field.address;
  const u16 word = orvane_aux_registers.get({field.page, field.address, 0, 16});
  const u32 result = checked(link.write(place, word));
  if (result) orvane_aux_registers.set(field, value);
  return result;
}

u32 orvane_aux_reg_read(u32 page, u16* out, u32 address, u32 count) {
  if (!count || page >= kPages || address + count > kRegisterCount) return kFailed;
  return checked(link.read(page << 8 | address, {out, count}));
}

u32 orvane_aux_port_read(u16* out, u32 port, u32 count) {
  constexpr u32 kSamplePort = 0xF0, kTailPort = 0xF1, kSampleWords = 112, kTailWords = 6;
  const u32 most = port == kSamplePort ? kSampleWords : port == kTailPort ? kTailWords : kAuxCoefficients;
  if (!count || count > most) return kFailed;
  return checked(link.read_port(port, {out, count}));
}

u32 orvane_aux_block_write(u32 page, u32 address, const u16* values, u32 count) {
  u16 words[1 + burst_words(kRegisterCount)] = {select_page(page)};
  if (!count || page >= kPages || count > kRegisterCount) return kFailed;
  const u32 size = 1 + list_registers(words + 1, address, {values, count});
  return checked(link.send({words, size}));
}

u32 orvane_aux_coeff_upload() {
  u16 words[2 + kAuxCoefficients] = {select_page(0), kCoefficientPort << 8 | kWritePort};
  std::ranges::copy(orvane_aux_coefficients, words + 2);
  return checked(link.send(words));
}

// The primary front end has the same pin.
u32 orvane_aux_power_set(u32 on) { return result(always_on_pins.set_level(kPowerPin, on) == KSQ_ST_OK); }

void orvane_aux_reset() {
  constexpr u64 kOffTime = 31;
  orvane_aux_state_park();
  orvane_aux_power_set(0);
  _ksq_delay_ticks(_ksq_timer_us_to_ticks(kOffTime));
  orvane_aux_power_set(1);
  orvane_aux_count(kAuxResets);
}

void orvane_aux_state_park() {
  if (!parked.is_valid) parked = {true, _orvane_aux_state};
  _orvane_aux_state = kAuxOff;
  orvane_aux_wdg_set(0);
  has_restarted = true;
}

void orvane_aux_wdg_set(u32 on) { wdg_set_active(watchdog, on); }
void orvane_aux_wdg_kick() { wdg_kick(watchdog); }

void orvane_aux_wdg_expired(u32 id) {
  if (id != watchdog || orvane_aux_is_direct) return;
  orvane_aux_count(kAuxSilences);
  orvane_aux_reset();
  orvane_aux_wdg_set(0);
}

bool orvane_aux_start() {
  static constexpr auto kWindow = chebyshev_window(0xFFFF);
  constexpr wdg_config kWatchdog{.limit = 20, .expired = orvane_aux_wdg_expired, .name = "orv_aux"};
  std::ranges::copy(kWindow, orvane_aux_coefficients);
  orvane_aux_registers.load_defaults();
  watchdog = wdg_register(&kWatchdog);
  return link.start() && link.enable(true);
}

void orvane_aux_state_step(kelsund_record& record, AuxStatus status, const AuxClients& clients) {
  const AuxTailTag tail{record.tail.measured.tag};
  const auto go_on_if = [&](bool runs) { runs ? clients.record() : orvane_aux_reset(); };
  switch (_orvane_aux_state) {
    case kAuxOff: return bring_up(record, status, clients);
    case kAuxStartsStream: return follow_start(status);
    case kAuxStreams: return go_on_if(status.is_streaming);
    case kAuxMeasuresSingly: return go_on_if(status.is_single);
    case kAuxStopsStream:
      return follow_stop(record.samples[kAuxSamples - 1].measured.whole_tag().is_last, clients);
    case kAuxStopsMeasuring: return follow_stop(tail.is_last, clients);
    default: return;
  }
}
