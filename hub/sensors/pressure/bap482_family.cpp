#include "hub/sensors/pressure/bap482_family.h"

#include <algorithm>

#include "hub/framework/sleep.h"

namespace {
constexpr u64 kRetryTime = 4000;  // in microseconds
}

void Bap482Family::attach(RunLoop& run_loop) {
  frames_.init<&Bap482Family::drain, &Bap482Family::restart>(this);
  frames_.attach(run_loop, port_);
  retry_.init<&Bap482Family::retry_request>(this);
  run_loop.addEventSource(retry_);
  // If only this image has restarted, the chip is still measuring with its previous settings.
  constexpr u32 kTries = 10;
  for (u32 i = 0; i < kTries && !try_stop(); ++i) HMX_sleep_us(kRetryTime);
}

// Functions that apply settings to the chip.

IoStatus Bap482Family::setEnabled(bool on) {
  if (on) return state_ == kIdle ? wake() : IoStatus::ok;
  frames_.set_expected_period(0);
  return state_ == kIdle ? IoStatus::ok : configure({});
}

IoStatus Bap482Family::configureRate(u32 interval, u32 latency, u32, u32) {
  if (!interval) return configure({});
  const ChipSetting& rate = lookupInterval(interval);
  const Request request{rate.value, latency, rate.code};
  const bool is_same = request.interval == current_.interval && watermark(request) == watermark(current_);
  return state_ == kRunning && is_same ? IoStatus::ok : configure(request);
}

IoStatus Bap482Family::configure(const Request& request) {
  record_configuration_change(request);
  wanted_ = request;
  frames_.set_expected_period(request.interval ? batch_period(request) : 0);
  return state_ == kStopping ? IoStatus::ok : apply_pending_request();
}

IoStatus Bap482Family::apply_pending_request() {
  if (state_ == kRunning) {
    drain();
    frames_.disarm();
    if (const IoStatus status = stop_measuring(measurement_); status != IoStatus::ok) {
      current_ = {};  // the chip may still be running, so the next request has to stop it
      return HMX_failure(status);
    }
    if (measurement_) {
      state_ = kStopping;
      retry_.signal_after(kRetryTime);
      return IoStatus::ok;
    }
  }
  return apply(wanted_);
}

// Configures the chip again after it did not send any frames, because it may have lost all settings.
void Bap482Family::restart() {
  if (state_ == kStopping) return;
  const IoStatus status = wake();
  ignore(status == IoStatus::ok ? apply_pending_request() : HMX_failure(status));
}

// Requests the chip to stop measuring. Returns true if it has stopped, or if it does not answer.
bool Bap482Family::try_stop() {
  const IoStatus status = stop_measuring(measurement_);
  if (status != IoStatus::ok) ignore(HMX_failure(status));
  return status != IoStatus::ok || !measurement_;
}

void Bap482Family::retry_request() {
  if (state_ != kStopping) return;
  if (!try_stop()) return retry_.signal_after(kRetryTime);
  ignore(apply(wanted_));
}

IoStatus Bap482Family::apply(const Request& request) {
  // If the start fails, the chip may be running nevertheless, so the next request has to stop it.
  state_ = request.interval ? kRunning : kIdle;
  current_ = {};
  if (request.interval)
    if (const IoStatus status = start_measuring(request); status != IoStatus::ok) {
      frames_.disarm();
      return HMX_failure(status);
    }
  notify_clients_of_change(request);
  return IoStatus::ok;
}

void Bap482Family::notify_clients_of_change(const Request& request) {
  current_ = request;
  notifyStateChange(request.interval, request.interval, kSingleSamples);
  const u32 period = request.interval ? batch_period(request) : 0;
  setBatchPeriod(period);
  announceBatchPeriod(period);
}

void Bap482Family::record_configuration_change(const Request& request) {
  changes_[next_change_++ % changes_.size()] = {.batch_period = rates.batch_period,
                                                .time = HMX_get_time(),
                                                .interval = request.interval,
                                                .latency = request.latency,
                                                .watermark = static_cast<u8>(watermark(current_)),
                                                .measurement = measurement_,
                                                .unused = {},
                                                .state = state_};
}

IoStatus Bap482Family::setCalibrationRecord(Bytes record) {
  constexpr u32 kFirstType = 9, kLastType = 10, kSize = 80, kOffset = 12;
  const u32 type = Reader(record).read<u32>();
  if (record.size() < sizeof type) return HMX_failure(IoStatus::bad_argument);
  if (type < kFirstType || type > kLastType) return IoStatus::ok;
  if (record.size() < kSize) return HMX_failure(IoStatus::bad_argument);
  offset_ = Reader(record.subspan(kOffset)).read<s32>() / 256.0;
  return IoStatus::ok;
}

IoStatus Bap482Family::getProperty(u32 key, Writer& out, Client client) {
  if (key != kVendorNumber && key != kProductNumber) return Pressure::getProperty(key, out, client);
  const u16 number = key == kVendorNumber ? vendor_ : product_;
  return out.write(number) ? IoStatus::ok : HMX_failure(IoStatus::no_space);
}

// Functions that process samples.

bool Bap482Family::drain() {
  if (frames_.has_woken_core()) controller_.count_wakeup();
  read_frames();
  return true;
}

void Bap482Family::emit_sample(u64 time, s32 temperature, u32 pressure) {
  constexpr u32 kIsNone = 1 << 23;
  if (pressure & kIsNone) {
    HMX_log(kLogError, "%s : failed to decide sample", "Kraxel");
    return;
  }
  const double kilopascals = std::max(pressure / 64.0 - offset_, 0.0) / 1000;
  emitSample(time, temperature, static_cast<u32>(kilopascals * 65536));
}
