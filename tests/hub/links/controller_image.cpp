// image: hubfw/devices.cpp hubfw/endpoints.cpp hubfw/patches.cpp hubfw/regions.cpp
// image: APPLICATION hub KERNEL release INIT_STACK 8192 HEAP 1048576 SEGMENTS images/hubfw/segments.ld
// image: TABLES _hmx_service __qvrevent _hmx_endpoint
// The always-on image with a simulated compass. It records the properties that other services set, and reads the
// management controller's keys for the tests.
#include "hub/framework/board/smc_keys.h"
#include "tests/hub/links/controller.h"

namespace {
class FakeCompass final : public HMXService {
 public:
  IoStatus setProperty(u32 key, Bytes data, Client) override {
    for (Notification& notification : notifications_)
      if (notification.property == key || !notification.property) {
        notification = {key, Reader(data).read<u64>()};
        return IoStatus::ok;
      }
    return IoStatus::no_space;
  }

  void handleMessage(HMX_command& command) override {
    Reader reader(command.data);
    if (command.code == kGetValue) {
      const u32 property = reader.read<u32>();
      for (const Notification& notification : notifications_)
        if (notification.property == property) command.reply.write(notification.value);
      return HMX_command_complete(command, IoStatus::ok);
    }
    if (command.code != kReadController) return HMXService::handleMessage(command);
    const auto answer = [](void* context, IoStatus status, const void* data, u64 length) {
      const Bytes value(static_cast<const std::byte*>(data), length);
      HMX_command_complete_buffer(*static_cast<HMX_command*>(context), status, value);
    };
    const u32 key = reader.read<u32>(), length = reader.read<u32>();
    ignore(HMX_smc_request({.completion = answer, .context = &command, .key = key, .length = length}));
  }

 private:
  struct Notification {
    u32 property;
    u64 value;
  };
  Notification notifications_[8]{};
};
constinit FakeCompass compass;
}  // namespace

HMXService* HMX_replacement_service(std::string_view name) { return name == "compass" ? &compass : nullptr; }
