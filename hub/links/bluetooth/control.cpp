// Service "bev-pelmo-bt-control": lets the host switch the Bluetooth controller's link on and off, and answers the
// controller's link test.
#include "common/crc16.h"
#include "hub/framework/log.h"
#include "hub/framework/services/table.h"
#include "hub/links/bluetooth/endpoint.h"

namespace {
class PelmoBTControl final : public HMXService {
 public:
  IoStatus processCommand(u32 code, Bytes data, Writer& out) override {
    if (code != kEnableBluetoothLinkCommandCode) return HMXService::processCommand(code, data, out);
    if (data.empty()) return HMX_failure(IoStatus::bad_argument);
    const bool on = data[0] != std::byte{};
    if (HMX_bluetooth_link.is_running() != on) HMX_bluetooth_link.enable_link(on);
    return IoStatus::ok;
  }

  void endpointNotificationCallback(HMXEndpoint& from, EndpointEvent event, HostPowerState power) override {
    if (from.kind != EndpointKind::bluetooth) HMXService::endpointNotificationCallback(from, event, power);
  }

  // Accepts records only from the Bluetooth link, which has validated them, but not from the host.
  void handleMessage(HMX_command& command) override {
    const HMXEndpoint& link = HMX_bluetooth_link;
    if (command.code != kPeerRecord || command.client != &link) return HMXService::handleMessage(command);
    if (HMX_bluetooth_link.is_in_loopback()) answer(command.data);
    HMX_command_complete(command, IoStatus::ok);
  }

 private:
  void answer(Bytes received) {
    const Bytes received_header = received.first(sizeof(BluetoothRecordHeader));
    const u16 check = crc16_ccitt(received.subspan(received_header.size()));
    const BluetoothRecordHeader header{.type = kLoopbackRecordType, .size = sizeof header + sizeof check};
    const PayloadPart parts[] = {bytes_of(header), received_header, bytes_of(check)};
    if (!HMX_bluetooth_link.adapter.sendReport(*record, 0, 0, parts)) ignore(HMX_failure(IoStatus::no_space));
  }
};
constinit PelmoBTControl control;
}  // namespace

SERVICE(bluetooth_control, control);
