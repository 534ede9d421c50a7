// Sends requests to the system management controller, one at a time; up to three more can wait.
#include "common/value_ring.h"
#include "hub/framework/board/smc_keys.h"
#include "hub/framework/devices.h"
#include "hub/framework/endpoints/endpoint.h"
#include "hub/framework/log.h"
#include "hub/framework/services/table.h"
#include "hub/links/system_controller/protocol.h"
#include "hub/motion/core/service.h"
#include "kernel/assert.h"
#include "kernel/crash.h"
#include "kernel/devices/KSQ_device_methods.h"

namespace {
constexpr u32 kMaxRequests = 4;
// All times are in microseconds.
constexpr u64 kAnswerTimeout = 500'000, kReadyTimeout = 60'000'000, kTemperaturePeriod = 1'000'000;

enum CompassProperty : u32 { kChargeCurrent = 213, kChargeVoltage = 218, kTemperature = 225 };

template <typename T>
void set_property(ServiceRecord* service, u32 property, const T& value) {
  ignore(HMX_service_set_property(service, property, bytes_of(value), nullptr));
}

class SMCLink final : public HMXService {
 public:
  IoStatus start(RunLoop& run_loop) override {
    limit_.init<&SMCLink::on_timeout>(this);
    run_loop.addEventSource(limit_);
    temperature_.init<&SMCLink::request_temperature>(this);
    run_loop.addEventSource(temperature_);
    return IoStatus::ok;
  }
  void systemReady(RunLoop&) override {
    compass_ = HMX_service_find_by_name("compass");
    motion_ = HMX_service_find_by_name("qvra");
    HMX_log(kLogDebug, "%s service ready!!\n", "smc");
  }

  IoStatus setProperty(u32 key, Bytes data, Client client) override {
    return key == kControllerEnable ? IoStatus::unsupported : HMXService::setProperty(key, data, client);
  }
  IoStatus processCommand(u32 code, Bytes data, Writer& out) override {
    return code == SMCKeyRequest::kCommand ? smcReadWriteKey(data)
                                           : HMXService::processCommand(code, data, out);
  }
  void endpointNotificationCallback(HMXEndpoint& from, EndpointEvent event, HostPowerState power) override {
    if (event != EndpointEvent::opened) HMXService::endpointNotificationCallback(from, event, power);
  }

  // Requests for a key contain the address of a callback, so they are not accepted from other processors.
  void handleMessage(HMX_command& command) override {
    if (command.code == SMCKeyRequest::kCommand && command.client)
      return HMX_command_complete(command, HMX_failure(IoStatus::not_permitted));
    if (command.code == kPeerReport)
      handle_report(command.packet);
    else if (command.code == kPeerResponse)
      handle_response(command.packet);
    else
      return HMXService::handleMessage(command);
    HMX_command_complete(command, IoStatus::ok);
  }

 private:
  IoStatus smcReadWriteKey(Bytes data) {
    Reader reader(data);
    const auto request = reader.read<SMCKeyRequest>();
    if (reader.failed() || request.length > SMCKeyRequest::kMaxSize) return IoStatus::bad_argument;
    if (requests_.add(request)) {
      send_next_request();
      return IoStatus::ok;
    }
    const IoStatus refused = HMX_failure(IoStatus::no_space);
    if (request.completion)
      request.completion(request.context, refused, nullptr, 0);
    else
      HMX_log(kLogError, "%s: callback is null\n", "smcReadWriteKey");
    return IoStatus::ok;
  }

  void send_next_request() {
    if (requests_.is_empty() || is_under_way_) return;
    if (!is_ready_) {
      if (!std::exchange(waits_for_controller_, true)) limit_.signal_after(kReadyTimeout);
      return;
    }
    is_under_way_ = true;
    const SMCKeyRequest& request = requests_[0];
    const ControllerKeyHeader header{.operation = request.is_write ? kWriteKey : kReadKey,
                                     .size = static_cast<u8>(request.length),
                                     .key = request.key};
    send(kControllerKeyRequest, header, std::span(request.data).first(request.length));
    awaited_ = commands_;
    limit_.signal_after(kAnswerTimeout);
  }

  template <typename T>
  void send(ControllerPacket type, const T& start, Bytes data = {}) {
    const HMX_report_header header =
        HMX_report_header_init(type, sizeof start + data.size(), PacketCategory::command, ++commands_);
    const PayloadPart parts[] = {bytes_of(header), bytes_of(start), data};
    (void)endpoint->adapter.sendReport(*record, 0, 0, parts);  // if sending fails, the request times out
  }

  void on_timeout() {
    if (waits_for_controller_) KSQ_abort("SMC-BEV Link failed to be ready in time");
    complete(IoStatus::timed_out);
  }

  void handle_response(const Packet& response) {
    if (!is_under_way_ || response.sequence != awaited_) return;  // the request has already timed out
    Reader reader(response.payload);
    const auto answer = reader.read<ControllerAnswer>();
    Bytes data;
    if (!requests_[0].is_write) {
      if (answer.size > ControllerAnswer::kMaxInlineSize) reader.read_bytes(ControllerAnswer::kPaddingSize);
      data = reader.read_bytes(answer.size);
    }
    complete(answer.result || reader.failed() ? IoStatus::error : IoStatus::ok, data);
  }

  // Completes the current request. The completion may send the next request.
  void complete(IoStatus status, Bytes data = {}) {
    if (!is_under_way_) return;
    limit_.stop();
    const SMCKeyRequest request = requests_.pop_oldest();
    is_under_way_ = false;
    if (status != IoStatus::ok) data = {};
    if (request.completion) request.completion(request.context, status, data.data(), data.size());
    send_next_request();
  }

  void handle_report(const Packet& report) {
    switch (report.type) {
      case kControllerReady: return handle_ready();
      case kBatteryChargePathReport: return handle_charge_path(report.payload);
      case kControllerState: return handle_state(report.payload);
    }
  }

  void handle_ready() {
    HMX_log(kLogError, "SMC endpoint ready");
    HMX_service_broadcast_notification({.kind = Notification::controller_link, .code = 1, .source = record});
    temperature_.signal_every(kTemperaturePeriod);
    is_ready_ = true;
    if (std::exchange(waits_for_controller_, false)) limit_.stop();
    send_next_request();
  }

  void request_temperature() {
    const auto on_response = [](void* self, IoStatus, const void* data, u64 length) {
      const Bytes temperature(static_cast<const std::byte*>(data), length);
      if (!temperature.empty())
        ignore(HMX_service_set_property(static_cast<SMCLink*>(self)->compass_, kTemperature, temperature,
                                        nullptr));
    };
    const SMCKeyRequest request{.completion = on_response, .context = this, .key = 'TP2d', .length = 8};
    ignore(smcReadWriteKey(bytes_of(request)));
  }

  void handle_charge_path(Bytes payload) {
    if (!compass_) return;
    if (payload.size() != sizeof(BatteryChargePathReport)) return ignore(HMX_failure(IoStatus::bad_argument));
    const auto charge = Reader(payload).read<BatteryChargePathReport>();
    if (charge.path > 2) return HMX_log(kLogError, "unknown charge path %u", charge.path);
    set_property(compass_, kChargeCurrent, u64{charge.path == 1 ? charge.value : 0});
    set_property(compass_, kChargeVoltage, u64{charge.second_value});
    if (motion_) set_property(motion_, kBatteryChargePath, charge);
  }

  void handle_state(Bytes payload) {
    constexpr u16 kPinsAreReleased = 3;
    const auto state = Reader(payload).read<ControllerState>();
    if (payload.size() >= sizeof state && state.kind == kPinsAreReleased && state.state == 0) release_pins();
    send(kControllerAcknowledge, ControllerAcknowledge());
  }

  static void release_pins() {
    constexpr u32 kReleased = 0x10'040B, kPowerDevice = 0x31;
    for (const u32 pin : {0, 5, 6, 32, 33}) KSQ_require(pins.configure(pin, kReleased, nullptr));
    KSQ_require(_ksq_pmgr_set_target_state(kPowerDevice, KSQ_DEVICE_OFF));
  }

  ServiceRecord *compass_ = nullptr, *motion_ = nullptr;
  ValueRing<SMCKeyRequest, kMaxRequests> requests_;
  TimerRunLoopEventSource limit_{}, temperature_{};
  u16 commands_ = 0, awaited_ = 0;
  bool is_ready_ = false, waits_for_controller_ = false, is_under_way_ = false;
};

constinit SMCLink smc_link;
}  // namespace

SERVICE(smc, smc_link);
