// Lets the host create and terminate services while the image is running. Only enabled by the boot argument
// "ZLQS_enable".
#include <algorithm>
#include <cstdio>
#include <memory>

#include "common/reader.h"
#include "display/platform/boot_args.h"
#include "display/test_kit/commands.h"
#include "kit/endpoints/client.h"
#include "kit/log.h"
#include "kit/objects/memory.h"
#include "kit/services/driver.h"
#include "kit/work/time.h"

class ZLQSService : public ZLKService {
  KIT_CLASS(ZLQSService, ZLKService);

 public:
  constexpr ZLQSService() = default;

  bool start(ZLKService* provider) override {
    if (!boot_arg("ZLQS_enable", 0)) return false;
    ZLKService::start(provider);
    registerService();
    return true;
  }
};

class ZLQSServiceClient : public ZLKEndpointInterfaceClientBase {
  KIT_CLASS(ZLQSServiceClient, ZLKEndpointInterfaceClientBase);

 public:
  constexpr ZLQSServiceClient() = default;

  void handleCommand(ZLKEndpointInterface& session, const ZLKCommand& command, Bytes payload) override {
    if (command.type < kTestEcho || command.type > kTestTerminate) {
      ZLKEndpointInterfaceClientBase::handleCommand(session, command, payload);
      return;
    }
    Reader reader(payload);
    auto header = reader.read<TestHeader>();
    const std::size_t capacity = command.has_buffer() ? command.response_size : payload.size();
    if (reader.failed() || capacity < sizeof header) {
      command.reply(IoStatus::bad_argument);
      return;
    }
    const std::unique_ptr<std::byte[]> answer(
        zlk_has_memory_for(capacity) ? new (std::nothrow) std::byte[capacity]() : nullptr);
    if (!answer) {
      command.reply(IoStatus::no_memory);
      return;
    }
    const IoStatus status = execute_test_command(command.type, reader.read_bytes(reader.remaining()));
    header.time = pyx_time_now_ticks();
    std::ranges::copy(bytes_of(header), answer.get());
    command.reply(status, {answer.get(), capacity});
  }

 private:
  IoStatus execute_test_command(u16 type, Bytes name) {
    const auto service = _ZLKDynamicCast<ZLQSService>(getProvider());
    if (type == kTestEcho) return IoStatus::ok;
    if (!service) return IoStatus::not_found;
    if (type == kTestCreate) return create(*service, name);
    zlk_log(kLogInfo, " @ZLQS: Starting Service Termination");
    service->terminate();
    return IoStatus::ok;
  }

  // Limits how deeply services can be nested, because functions that visit all services are recursive.
  static bool is_too_deep(const ZLKService& service) {
    constexpr u32 kDeepest = 16;
    u32 depth = 0;
    for (auto provider = service.getProvider(); provider; provider = provider->getProvider()) ++depth;
    return depth >= kDeepest;
  }

  static IoStatus create(ZLKService& provider, Bytes name) {
    if (std::ranges::find(name, std::byte{}) == name.end()) return IoStatus::bad_argument;
    if (is_too_deep(provider)) return IoStatus::no_resources;
    const char* const text = reinterpret_cast<const char*>(name.data());
    char client_name[130];
    std::snprintf(client_name, sizeof client_name, "%s-zorc", text);
    zlk_log(kLogInfo, " @ZLQS: Starting Service Creation");
    zlk_log(kLogInfo, " @ZLQS: Service name was found to be %s", text);
    zlk_log(kLogInfo, " @ZLQS: ZORC name was found to be %s", client_name);
    const auto named = [](const char* text) {
      auto properties = ZLKDictionary::create();
      properties->setObject("name", ZLKString::withCString(text));
      return properties;
    };
    const auto service = attachAndStart(provider, make<ZLQSService>(), named(text));
    if (!service) return IoStatus::error;
    const auto properties = named(client_name);
    properties->setObject("endpoint-name", ZLKString::withCStringNoCopy("system-ep"));
    return attachAndStart(*service, make<ZLQSServiceClient>(), properties) ? IoStatus::ok : IoStatus::error;
  }
};

namespace {
constinit ZLQSService service;
constinit ZLQSServiceClient client;

constexpr Property kClient[] = {{"endpoint", ServiceId::system_endpoint}};
}  // namespace

TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord test_service_drivers[] = {
    make_static_driver(service, ServiceId::test, "test-service", ServiceId::platform_expert),
    make_static_driver(client, ServiceId::test_client, "test-zorc", ServiceId::test, kClient),
};
