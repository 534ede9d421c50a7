#include "hub/sensors/base/sensor.h"

#include <algorithm>

#include "common/link/doorbell.h"
#include "hub/framework/endpoints/endpoint.h"
#include "hub/framework/log.h"
#include "hub/framework/patches.h"
#include "hub/sensors/base/component_check.h"
#include "hub/sensors/systick.h"

namespace {
enum PowerState : u32 { kOff, kOn };

constinit u32 suspended_sensors = 0;  // number of suspended sensors

// Returns whether the client is the host's endpoint of any service, not only of this sensor.
bool is_host_endpoint(Client client) {
  return client && std::ranges::any_of(HMX_lookup_table(), [client](const ServiceRecord* service) {
           return service->object->endpoint == client;
         });
}

// Treats `unsupported` as a success: a chip whose power cannot be switched is always on.
IoStatus ignore_unsupported(IoStatus status) {
  return status == IoStatus::unsupported ? IoStatus::ok : status;
}
}  // namespace

void FervonSensor::setDeviceInfo(u8 id, const char* vendor, const char* model, const char* version) {
  device_ = {id, vendor, model, version};
}

const ChipSetting& FervonSensor::lookupInterval(u32 interval) const {
  if (intervals_.empty()) HMX_assert_fail_str("Interval table not set");
  return HMX_interval_table_floor(intervals_, interval);
}
u32 FervonSensor::roundInterval(u32 interval) {
  return interval && !intervals_.empty() ? lookupInterval(interval).value : interval;
}

// Functions that start the sensor.

void FervonSensor::systemReady(RunLoop& main) {
  controller->init();
  followers.for_each([&](SensorObserver& follower) { follower.on_sensor_ready(*this, main); });
  stages.for_each([&](PipelineConsumer& stage) { pipeline_.append(stage); });
  HMX_pipeline_drop_queued(pipeline_);
  HMX_pipeline_summarize(pipeline_);
}

IoStatus FervonSensor::initReporting(const char* name) {
  component_check = ComponentCheck::find(name, *this);
  controller->counted_client = endpoint;
  _hmx_state_time_reset(power_log_);
  return power_log_.report(name, reinterpret_cast<u64>(record));
}

void FervonSensor::initPipeline(u32 report_size) {
  pipeline_.report_size = report_size;
  HMX_pipeline_summarize(pipeline_);
}

void FervonSensor::keepAttachmentsOf(const void* owner) {
  followers.remove_all_not_owned_by(owner);
  raw_followers.remove_all_not_owned_by(owner);
  stages.remove_all_not_owned_by(owner);
}

// Functions that handle the requests of clients.

IoStatus FervonSensor::updateReportState(u32 interval, Client client) {
  if (client && !controller->request(client, interval)) return HMX_failure(IoStatus::no_resources);
  if (is_suspended_ || controller->test_mode == SensorTestMode::paused)
    return IoStatus::ok;  // the change is applied when the sensor resumes

  const Streams before = streams();
  const u32 requested = controller->requestedInterval();
  controller->on_interval_changed(requested);
  if (is_host(client)) host_interval_ = interval;
  on_streams_stopped(before, {requested != 0, host_interval_ != 0});
  rates.secondary = roundInterval(controller->secondaryInterval());
  rates.requested = roundInterval(requested);
  update_latency();
  mode_request_ = required_mode();

  const IoStatus status = retry_configuration_if_failed(rates.requested ? run() : stop());
  if (status != IoStatus::ok) return status;
  if (is_host(client)) update_watermark();
  on_streams_started(before, streams());
  return IoStatus::ok;
}

void FervonSensor::on_streams_stopped(Streams before, Streams after) {
  if (!component_check) return;
  const u64 now = HMX_get_time();
  component_check->sampleSeen(now);
  if (before.sensor && !after.sensor) component_check->record(ComponentCheck::kDisabled, now);
  if (before.host && !after.host) component_check->record(ComponentCheck::kDisabledByHost, now);
}
void FervonSensor::on_streams_started(Streams before, Streams after) {
  if (!component_check) return;
  const u64 now = HMX_get_time();
  component_check->sampleSeen(now);
  if (!before.sensor && after.sensor) component_check->record(ComponentCheck::kEnabled, now);
  if (!before.host && after.host) component_check->record(ComponentCheck::kEnabledByHost, now);
}

IoStatus FervonSensor::run() {
  if (!is_running_)
    if (const IoStatus status = power_up(); status != IoStatus::ok) return status;
  if (const IoStatus status = setActive(true); status != IoStatus::ok) return HMX_failure(status);
  return apply_sample_rates();
}

// Handles the result of configuring the chip. A failed configuration is repeated, because most clients would not repeat
// their requests. The intervals between the attempts increase.
IoStatus FervonSensor::retry_configuration_if_failed(IoStatus status) {
  constexpr u64 kFirstPause = 100'000, kMaxPauseTime = 60'000'000;  // in microseconds
  const bool may_change = status != IoStatus::ok && status != IoStatus::unsupported;
  if (!may_change) {
    pause_ = 0;
    if (std::exchange(will_retry_, false)) retry_.stop();
    return status;
  }
  if (std::exchange(will_retry_, true)) return status;  // repeated requests must not delay the next attempt
  if (!retry_.action) {
    retry_.init<&FervonSensor::retry_configuration>(this);
    run_loop->addEventSource(retry_);
  }
  pause_ = pause_ ? std::min(2 * pause_, kMaxPauseTime) : kFirstPause;
  retry_.signal_after(pause_);
  return status;
}

void FervonSensor::retry_configuration() {
  will_retry_ = false;
  ignore(updateReportState());
}

IoStatus FervonSensor::configure() { return retry_configuration_if_failed(apply_sample_rates()); }
IoStatus FervonSensor::apply_sample_rates() {
  const IoStatus status = configureRate(rates.requested, rates.latency, mode_request_, rates.secondary);
  if (status != IoStatus::ok) return HMX_failure(status);
  rates.applied_latency = rates.latency;
  return IoStatus::ok;
}

IoStatus FervonSensor::stop() {
  if (!is_running_) return IoStatus::ok;
  notifyStateChange(0, 0, kSingleSamples);
  rates.applied_latency = 0;
  setBatchPeriod(0);
  announceBatchPeriod(0);
  return switch_off();
}

IoStatus FervonSensor::switch_off() {
  if (!is_running_) return IoStatus::ok;
  deactivate();
  return power_down();
}

IoStatus FervonSensor::power_up() {
  is_running_ = true;
  IoStatus status = ignore_unsupported(setPower(true));
  if (status == IoStatus::ok) status = setEnabled(true);
  if (status != IoStatus::ok) {
    is_running_ = false;
    return HMX_failure(status);
  }
  _hmx_state_time_accumulate(power_log_, kOn);
  samples_ = 0;
  starts_after_ = HMX_get_time() + warm_up_;
  return IoStatus::ok;
}

IoStatus FervonSensor::power_down() {
  if (!std::exchange(is_running_, false)) return IoStatus::ok;
  IoStatus status = setEnabled(false);
  if (status == IoStatus::ok) status = ignore_unsupported(setPower(false));
  if (status != IoStatus::ok) {
    is_running_ = true;
    return HMX_failure(status);
  }
  _hmx_state_time_accumulate(power_log_, kOff);
  starts_after_ = 0;
  return IoStatus::ok;
}

void FervonSensor::deactivate() {
  if (const IoStatus status = setActive(false); status != IoStatus::ok) ignore(HMX_failure(status));
}

// Functions that suspend and resume the sensor.

IoStatus FervonSensor::suspend(bool on) {
  if (controller->test_mode != SensorTestMode::off) return HMX_failure(IoStatus::busy);
  // If the chip has failed at the first request, a repeated request switches it off.
  if (std::exchange(is_suspended_, on) == on) return on ? switch_off() : IoStatus::ok;
  if (on) return pause();
  const IoStatus status = resume();
  apply_deferred_requests();
  return status;
}

IoStatus FervonSensor::request_property(u32 key, Bytes data, Client client) {
  for (DeferredRequest& older : deferred_requests_) {
    if (older.key != key || older.client != client) continue;
    deferred_requests_.remove(&older);
    delete &older;
  }
  if (!is_suspended_ || key == kSuspended || is_host_endpoint(client)) return setProperty(key, data, client);
  deferred_requests_.append(new DeferredRequest(key, data, client));
  return IoStatus::ok;
}

// Applies the requests that arrived during the suspension. While they are applied, the sensor may be suspended again.
void FervonSensor::apply_deferred_requests() {
  while (!is_suspended_ && !deferred_requests_.is_empty()) {
    const std::unique_ptr<DeferredRequest> request(deferred_requests_.first());
    deferred_requests_.remove(request.get());
    const IoStatus status =
        setProperty(request->key, std::span(request->data.get(), request->size), request->client);
    if (status != IoStatus::ok)
      ignore(HMX_log_rejected_request(record->name, "property", request->key, status));
  }
}

IoStatus FervonSensor::pause() {
  if (__atomic_fetch_add(&suspended_sensors, 1, __ATOMIC_ACQ_REL) == 0)
    HMX_systick_service().pause(false, kSensorsSuspended);
  return switch_off();
}

IoStatus FervonSensor::resume() {
  if (__atomic_sub_fetch(&suspended_sensors, 1, __ATOMIC_ACQ_REL) == 0)
    HMX_systick_service().pause(true, kSensorsSuspended);
  rates.report = 0;
  return updateReportState();
}

// Functions that notify clients and services of changes of the chip's state.

void FervonSensor::notifyStateChange(u32 report, u32 sample, HMX_sensor_state state) {
  if (std::exchange(state_, state) != state) {
    constexpr u16 kSensorState = 1;
    const HMX_report_header header = HMX_report_header_init(kSensorState, sizeof state);
    ReportDelivery().send_to_all(CallbackKind::state, {*record, header, bytes_of(state), 0});
  }
  if (std::exchange(rates.report, report) != report) {
    controller->sensorIntervalChanged(report);
    const u32 hertz = report ? 1'000'000 / report : 0;
    HMX_service_broadcast_notification({.kind = Notification::general,
                                        .code = Notification::rate,
                                        .data = bytes_of(hertz),
                                        .source = record});
  }
  rates.sample = sample;
}

void FervonSensor::setBatchPeriod(u32 period) {
  rates.batch_period = period;
  update_watermark();
}

void FervonSensor::announceBatchPeriod(u32 period) {
  rates.announced_batch_period = period;
  HMX_service_broadcast_notification({.kind = Notification::general,
                                      .code = Notification::batch_period,
                                      .data = bytes_of(period),
                                      .source = record});
}

// Sets how many samples are collected before the host is notified: as many whole batches as fit into the latency that
// the host has requested.
void FervonSensor::update_watermark() {
  if (!endpoint) return;
  const u32 interval = controller->requested_value(endpoint, SensorClient::kInterval);
  const u32 latency = controller->requested_value(endpoint, SensorClient::kLatency);
  const u32 period = rates.batch_period;
  const u32 watermark = interval && period ? latency / period * period / interval : 0;
  if (std::exchange(host_watermark_, watermark) == watermark) return;
  endpoint->flushNotify();
  endpoint->setNotifyCoalescing(static_cast<u16>(std::min<u32>(watermark, RingBufferDoorbell::kNever - 1)));
}

void FervonSensor::notifySampleTime(u64 time) {
  static ServiceRecord* const systick = HMX_service_find_by_name("systick");
  if (systick)
    HMX_service_notify(systick,
                       {.kind = Notification::sample_time, .data = bytes_of(time), .source = record});
}

void FervonSensor::set_delivery_of_uncalibrated_samples(u32 flow) {
  uncalibrated_delivery_ = flow;
  if (component_check) component_check->ignores_gaps = flow;
}

// Functions that handle the chip's samples.

bool FervonSensor::shouldEmit(u64 time) {
  if (!rates.report && controller->test_mode == SensorTestMode::off) return false;
  if (!uncalibrated_delivery_ && !hub_patch_calibrates.read()) return false;
  ++samples_;
  return starts_after_ < time && discard_until_ < time;
}

void FervonSensor::setReportSink(ReportSink sink, void* context) {
  sink_ = sink;
  sink_context_ = context;
  pipeline_.set_sink(pass_event_to_sink, this);
}
void FervonSensor::pass_event_to_sink(void* context, const PipelineEvent& event) {
  const FervonSensor& sensor = *static_cast<FervonSensor*>(context);
  event.for_each_report([&](Bytes report) { sensor.sink_(sensor.sink_context_, SensorReport(report)); });
}

// Delivers a report. This function is called for every sample, so it bypasses the pipeline if the sensor has no stages.
void FervonSensor::submitReport(const SensorReport& report) {
  if (pipeline_.has_pipeline_stages() || !pipeline_.report_size) return run_pipeline(report.all_bytes());
  if (sink_) sink_(sink_context_, report);
}

void FervonSensor::run_pipeline(Bytes report) {
  constexpr u32 kMaxEventSize = 256;
  if (!pipeline_.report_size) HMX_assert_fail_str("pipeline");
  const HMX_buffer_geometry& geometry = pipeline_.event_buffer_geometry();
  alignas(PipelineEvent::Entry) std::byte buffer[kMaxEventSize];
  if (geometry.size > sizeof buffer) HMX_assert_fail(geometry.size);
  PipelineEvent event(geometry, std::span(buffer).first(geometry.size));
  if (!report.empty()) event.write_report(report);
  pipeline_.run(event);
}
