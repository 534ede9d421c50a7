#include "hub/sensors/light/crosstalk.h"

#include "hub/framework/endpoints/endpoint.h"
#include "hub/framework/endpoints/table.h"
#include "hub/framework/log.h"
#include "hub/framework/services/reply.h"
#include "hub/framework/services/reports.h"
#include "hub/framework/services/table.h"

void LightCrosstalk::systemReady(RunLoop&) {
  ServiceRecord* const light = HMX_service_find(kSensorUsagePage, kLightUsage);
  if (!light) return HMX_log(kLogError, "Failed to find ALS service!!");
  if (const IoStatus status = HMX_service_register_data_callback(light, on_light_report, this, this);
      status != IoStatus::ok)
    return HMX_log(kLogError, "Failed to set data callback! err = %x", static_cast<u32>(status));
  display_ = HMX_endpoint_find(EndpointKind::display, "pyx");
  if (display_) display_->adapter.connect(*record, record->id);
}

// Called when the display's link has opened. From then on, the display receives all readings, like the host. A display
// that has restarted also receives the current reading.
void LightCrosstalk::endpointNotificationCallback(HMXEndpoint& from, EndpointEvent event,
                                                  HostPowerState power) {
  if (&from != display_ || event != EndpointEvent::opened)
    return HMXService::endpointNotificationCallback(from, event, power);
  HMX_endpoint_send_record_descriptor(from, *record);
  ignore(HMX_service_register_data_callback(record, HMX_endpoint_forward_report, &from, &from));
  reports_next_ = is_enabled_ == 1;
}

// Functions that read and write properties of this service.

IoStatus LightCrosstalk::getProperty(u32 key, Writer& out, Client client) {
  return key == kTag ? HMX_reply_u32(out, record->tag) : HMXService::getProperty(key, out, client);
}

IoStatus LightCrosstalk::setProperty(u32 key, Bytes data, Client client) {
  if (key != kCrosstalkEnabledProperty) return HMXService::setProperty(key, data, client);
  if (data.size() != sizeof is_enabled_) return HMX_failure(IoStatus::bad_argument);
  is_enabled_ = Reader(data).read<u32>();
  reports_next_ = is_enabled_ == 1;
  return IoStatus::ok;
}

// Handles messages. The display's messages are reports of the light that the display emits, not commands.
void LightCrosstalk::handleMessage(HMX_command& command) {
  if (command.code != kPeerReport) return HMXService::handleMessage(command);
  const bool is_light = command.packet.type == kStatistics;
  if (is_light && command.data.size() != sizeof(DisplayLight))
    HMX_log(3, "Invalid ALSStats, pSubPacket->header.payloadSize: %d", static_cast<int>(command.data.size()));
  HMX_command_complete(command, is_light ? set_display_light(command.data) : IoStatus::ok);
}

IoStatus LightCrosstalk::processCommand(u32 code, Bytes data, Writer& out) {
  switch (code) {
    case kApplyCrosstalkCorrection: return handle_correction(data, out);
    case kSetCorrectionCurves: return set_correction_curves(data);
    case kStatistics: return set_display_light(data);
    default: return HMXService::processCommand(code, data, out);
  }
}

IoStatus LightCrosstalk::handle_correction(Bytes data, Writer& out) {
  if (data.size() != sizeof(CrosstalkRequest) || out.remaining() < sizeof(HMX_light_sample)) {
    HMX_log(1, "Bad argument: 0x%x, %u, ox%x, %u\n", !data.empty(), static_cast<u32>(data.size()),
            out.remaining() != 0, static_cast<u32>(out.remaining()));
    return IoStatus::bad_argument;
  }
  const auto request = Reader(data).read<CrosstalkRequest>();
  const LockGuard guard(lock_);
  const float lux = request.lux, own = display_light_.pop_average(request.start, request.end)[0];
  return HMX_reply(out, HMX_light_sample{request.channels, static_cast<u16>(own < lux ? lux - own : 0)});
}

IoStatus LightCrosstalk::set_display_light(Bytes data) {
  if (data.size() != sizeof(DisplayLight)) {
    HMX_log(1, "Invalid ALSStats, inBuffer: 0x%x, inBufferSize: %llu", !data.empty(),
            static_cast<unsigned long long>(data.size()));
    return IoStatus::bad_argument;
  }
  const auto light = Reader(data).read<DisplayLight>();
  const LockGuard guard(lock_);
  display_light_.add({from_q16(light.lux)}, light.time);
  return IoStatus::ok;
}

IoStatus LightCrosstalk::set_correction_curves(Bytes data) {
  struct Curve {
    std::array<s32, 6> lux, nits;
    u64 count;
  };
  if (data.size() != curves_.size() * sizeof(Curve)) {
    HMX_log(1, "Invalid Curve params, inBuffer: %p, inBufferSize: %lu", static_cast<const void*>(data.data()),
            static_cast<unsigned long>(data.size()));
    return IoStatus::bad_argument;
  }
  Reader reader(data);
  for (BrightnessCurve& curve : curves_) {
    const auto [lux, nits, count] = reader.read<Curve>();
    std::ranges::transform(lux, curve.lux.begin(), from_q16);
    std::ranges::transform(nits, curve.nits.begin(), from_q16);
    curve.count = std::min<u64>(count, lux.size());
  }
  return IoStatus::ok;
}

// Functions that process readings.

void LightCrosstalk::on_light_report(void* self, const HMX_report& report) {
  LightCrosstalk& crosstalk = *static_cast<LightCrosstalk*>(self);
  if (crosstalk.is_enabled_ == 1 && report.payload.size() == sizeof(HMX_light_sample))
    crosstalk.publish_to_display(report.payload);
}

void LightCrosstalk::publish_to_display(Bytes reading) {
  const u16 lux = Reader(reading).read<HMX_light_sample>().lux;
  const float level = brightness_level(curves_[1].nits_at(lux));
  if (!std::exchange(reports_next_, false) && !is_visible_change(last_level_, level)) return;
  last_level_ = level;
  HMX_service_publish_data(record, 0, HMX_get_time(), reading);
}

constinit LightCrosstalk light_crosstalk;
SERVICE(light_crosstalk, light_crosstalk);
