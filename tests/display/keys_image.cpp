// image: dispfw/devices.cpp dispfw/endpoints.cpp dispfw/patches.cpp TABLES _zlk_sys_objt _zlk_sys_drv APPLICATION display kit
// The display image with an additional session, through which the host accesses the management controller's keys in the
// same way as the image's own services.
#include "common/reader.h"
#include "kit/endpoints/client.h"
#include "kit/services/driver.h"
#include "kit/system/smc.h"
#include "tests/display/keys.h"

namespace {
class Keys : public ZLKEndpointInterfaceClientBase {
 public:
  constexpr Keys() = default;

  void handleCommand(ZLKEndpointInterface& session, const ZLKCommand& command, Bytes payload) override {
    if (command.type < kReadKey)
      return ZLKEndpointInterfaceClientBase::handleCommand(session, command, payload);
    const auto data = ZLKData::withBytes(payload);
    // Executes the commands alternately in two queues, so that a command may need the controller while another one uses
    // it. Such a command must wait.
    ZLKDispatchQueue& queue = ++commands_ % 2 ? getGlobalQueue() : getTerminationQueue();
    queue.enqueue([this, command, data] { execute(command, data->bytes()); });
  }

 private:
  void execute(const ZLKCommand& command, Bytes payload) {
    auto& controller = static_cast<ZLKSMCService&>(*getProvider());
    Reader reader(payload);
    const u32 key = reader.read<u32>();
    const Bytes data = reader.read_bytes(reader.remaining());
    const u32 size = static_cast<u32>(data.size());
    std::byte answer[kSmcSharedMemorySize];
    u64 length = command.response_size;
    IoStatus status = IoStatus::unsupported;
    if (command.type == kReadKey) status = controller.smcReadKey(key, answer, &length);
    if (command.type == kWriteKey) status = controller.smcWriteKey(key, data.data(), size);
    if (command.type == kWriteReadKey)
      status = controller.smcWriteReadKey(key, data.data(), size, answer, command.response_size);
    const bool has_answer = status == IoStatus::ok && command.type != kWriteKey;
    command.reply(status, Bytes(answer).first(has_answer ? length : 0));
  }

  u32 commands_ = 0;
};

constinit Keys keys;
constexpr Property kProperties[] = {{"endpoint", ServiceId::test_endpoint}};
}  // namespace

TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord keys_driver = make_static_driver(keys, ServiceId{100}, "keys", ServiceId::smc, kProperties);
