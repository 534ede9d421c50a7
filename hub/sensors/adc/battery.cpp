// Service "batt-adc": measures the battery's current for the host, and for the compass, which this current disturbs.
#include "hub/framework/devices.h"
#include "hub/framework/endpoints/endpoint.h"
#include "hub/framework/log.h"
#include "hub/framework/patches.h"
#include "hub/framework/services/reply.h"
#include "hub/framework/services/reports.h"
#include "hub/framework/services/table.h"
#include "hub/sensors/adc/protocol.h"
#include "hub/sensors/base/controller.h"
#include "hub/sensors/samples.h"

namespace {
class BattADC final : public HMXService {
 public:
  IoStatus init(RunLoop& main) override {
    // If only the image has restarted during a measurement, the resistor is still connected.
    ignore(connect_resistor(false));
    return HMXService::init(main);
  }

  void systemReady(RunLoop&) override {
    const auto find = [](const char* name) {
      ServiceRecord* const found = HMX_service_find_by_name(name);
      if (!found) HMX_log(kLogError, "Could not find %s service", name);
      return found;
    };
    channel_ = find("batt-channel");
    if (channel_) ignore(HMX_service_register_data_callback(channel_, on_sample, this, this));
    compass_ = find("compass");
  }

  IoStatus getProperty(u32 key, Writer& out, Client client) override {
    constexpr std::array kSenseParameters{50.0f, 1.5f, 20.0f};
    switch (key) {
      case kAdcCurrentSenseParameters: return HMX_reply(out, kSenseParameters);
      case kAdcMaxCounts:
      case kAdcMaxFullScale:
      case kAdcMaxLsbMicrovolts:  // the compass reads these before systemReady() has set `channel_`
        return HMX_service_get_property(HMX_service_find_by_name("batt-channel"), key, out, this);
      default: return HMXService::getProperty(key, out, client);
    }
  }

  void handleMessage(HMX_command& command) override {
    if (command.code != kAdcStart && command.code != kAdcStop) return HMXService::handleMessage(command);
    Reader reader(command.data);
    const u32 interval = command.code == kAdcStart ? reader.read<u32>() : 0;
    if (reader.failed()) return HMX_command_complete(command, HMX_failure(IoStatus::bad_argument));
    if (compass_ && command.client == compass_->object) {
      compass_interval_ = interval;
    } else {
      host_interval_ = interval;
      forwards_ = interval;
    }
    HMX_command_complete(command, run(min_nonzero(host_interval_, compass_interval_)));
  }

 private:
  // Starts or stops the measurements. The resistor with which the current is measured is only connected during
  // measurements.
  IoStatus run(u32 interval) {
    const IoStatus status = HMX_service_set_property(channel_, kReportInterval, bytes_of(interval), this);
    return KSQ_ST_IS_ERROR(connect_resistor(interval)) ? HMX_failure(IoStatus::device_error) : status;
  }
  static KSQ_status connect_resistor(bool on) {
    constexpr u32 kPin = 70, kConnected = 0x301, kDisconnected = 0x401;
    return pins.configure(kPin, on ? kConnected : kDisconnected, nullptr);
  }

  static void on_sample(void* self, const HMX_report& report) {
    if (report.header.type == kSensorData && report.payload.size() == sizeof(HMX_adc_sample))
      static_cast<BattADC*>(self)->handle_sample(report);
  }
  void handle_sample(const HMX_report& report) {
    constexpr u32 kBatteryCurrent = 229;
    if (compass_) ignore(HMX_service_set_property(compass_, kBatteryCurrent, report.payload, this));
    if (forwards_ && endpoint) HMX_endpoint_forward_report(endpoint, report);
    if (hub_patch_battery_log.read<u8>() >= 1)
      HMX_log(kLogDebug, "%lld,%d", static_cast<long long>(report.header.time),
              Reader(report.payload).read<s16>());
  }

  ServiceRecord *channel_ = nullptr, *compass_ = nullptr;
  u32 host_interval_ = 0, compass_interval_ = 0;  // requested intervals; 0: none
  bool forwards_ = true;                          // false while the host has stopped the reports
};
constinit BattADC battery;
}  // namespace
SERVICE(battery_adc, battery);
