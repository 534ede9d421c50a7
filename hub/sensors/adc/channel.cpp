#include "hub/sensors/adc/channel.h"

#include "hub/framework/log.h"
#include "hub/framework/patches.h"
#include "hub/framework/services/registry.h"
#include "hub/framework/services/table.h"

IoStatus ADCChannel::init(RunLoop&) {
  if (is_enabled_()) return IoStatus::ok;
  HMX_log(kLogDebug, "%s", error_text_);
  return IoStatus::unsupported;
}

void ADCChannel::systemReady(RunLoop& main) {
  converter_ = HMX_service_find_by_name("adc");
  if (!converter_) return HMX_log(kLogError, "Could not find %s service", "adc");
  FervonSensor::systemReady(main);
}

// Reads a property of the converter. Other services may read this property before systemReady() has been called, so the
// converter's service is looked up each time.
IoStatus ADCChannel::get_converter_property(u32 key, Writer& out) {
  if (ServiceRecord* const converter = HMX_service_find_by_name("adc"))
    return HMX_service_get_property(converter, key, out, this);
  HMX_log(kLogError, "Could not find %s service", "adc");
  return IoStatus::unsupported;
}

IoStatus ADCChannel::getProperty(u32 key, Writer& out, Client client) {
  constexpr u32 kAnswersNothing = 208, kRange = 6;
  switch (key) {
    case kAnswersNothing: return IoStatus::ok;
    case kReportInterval:
    case kRange:
    case kAdcMaxCounts:
      if (!HMX_service_find_by_name("adc")) return IoStatus::ok;  // without a converter, the value is empty
      return get_converter_property(key, out);
    case kAdcMaxFullScale:
    case kAdcMaxLsbMicrovolts: return get_converter_property(key, out);
    case kAdcPriority: return HMX_reply_u32(out, priority_);
    default: return FervonSensor::getProperty(key, out, client);
  }
}

IoStatus ADCChannel::setProperty(u32 key, Bytes data, Client client) {
  const IoStatus status = FervonSensor::setProperty(key, data, client);
  if (key != kReportInterval || status != IoStatus::ok || !converter_) return status;
  Writer nothing({});
  return HMX_service_call(converter_, kAdcReschedule, {}, nothing, this);
}

constinit ADCChannel battery_channel(
    1, [] { return hub_patch_battery_channel.read<u8>() >= 1; }, "Battery channel disabled!");
constinit ADCChannel display_channel(
    0, [] { return hub_patch_display_channel.read<u8>() >= 1; }, "Display channel disabled!");
SERVICE(battery_channel, battery_channel);
SERVICE(display_channel, display_channel);
