#include "hub/sensors/temperature/stream.h"

#include <utility>

#include "hub/framework/log.h"

// Functions of all temperature streams, which collect values in batches.

void TemperatureStream::add(u64 time, u32 value, bool is_error) {
  // If the sensor was off for minutes, the difference of the times would not fit into the batch, so a new batch begins.
  if (time - batch_.start > ~u32{0}) flush();
  if (!batch_.count) {
    batch_.source = report_;
    batch_.start = time;
    batch_.number = batches_++;
    batch_.is_fast = mode_;
  }
  batch_.has_errors |= is_error;
  batch_.entries[batch_.count++] = {static_cast<u32>(time - batch_.start), value};
  if (batch_.count == batch_.entries.size()) flush();
}

void TemperatureStream::flush() {
  if (!batch_.count) return;
  HMX_service_publish_data(service, kKeepForHost, HMX_get_time(), bytes_of(batch_));
  batch_ = {};
}

// Functions of the stream whose values come from the service of a temperature sensor.

IoStatus ChipTemperatureStream::probe() {
  source_ = HMX_service_find_by_name(name_);
  return source_ ? HMX_service_register_data_callback(source_, on_sample, this, this) : IoStatus::error;
}

void ChipTemperatureStream::enable(bool on, u8 mode) {
  mode_ = mode;
  const u32 interval = on ? interval_of(mode) : 0;
  ignore(HMX_service_set_property(source_, kReportInterval, bytes_of(interval), this));
  if (!on) flush();
}

void ChipTemperatureStream::on_sample(void* self, const HMX_report& report) {
  Reader reader(report.payload);
  const auto sample = reader.read<HMX_temperature_sample>();
  if (report.header.type != kSensorData || reader.failed()) return;
  static_cast<ChipTemperatureStream*>(self)->add(HMX_us_to_ticks(sample.time),
                                                 static_cast<u32>(sample.temperature));
}

// Functions of the stream whose values come from the system management controller.

void SmcValueStream::init(RunLoop& run_loop) {
  timer_.init<&SmcValueStream::request_value>(this);
  run_loop.addEventSource(timer_);
}

IoStatus SmcValueStream::probe() {
  if (HMX_service_find_by_name("smc")) return IoStatus::ok;
  HMX_log(kLogDebug, "smc service not found");
  return IoStatus::error;
}

void SmcValueStream::enable(bool on, u8 mode) {
  mode_ = mode;
  // If the stream is already off, no request is sent, because the system management controller may not be connected.
  if (!std::exchange(is_on_, on) && !on) return;
  timer_.stop();
  if (on) timer_.signal_every(interval_of(mode));
  ignore(measures_.write(on));
  if (!on) flush();
}

void SmcValueStream::request_value() {
  constexpr u32 kValue = 0x4230'4150;
  ignore(HMX_smc_request({.completion = on_value, .context = this, .key = kValue, .length = sizeof(u32)}));
}

void SmcValueStream::on_value(void* self, IoStatus status, const void* data, u64 length) {
  SmcValueStream& stream = *static_cast<SmcValueStream*>(self);
  if (!stream.is_on_) return;  // enable() has already sent the last values
  u32 value = 0;
  const bool is_there = status == IoStatus::ok && length >= sizeof value;
  if (is_there) std::memcpy(&value, data, sizeof value);
  stream.add(HMX_timebase_now(), value, !is_there);
}
