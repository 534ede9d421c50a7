// Provides data about the kit to the host: the number of objects of each class, and the graph of services.
#include "kit/endpoints/client.h"
#include "kit/formats/log_printer.h"
#include "kit/log.h"
#include "kit/objects/unserialize.h"
#include "kit/services/driver.h"
#include "kit/system/commands.h"

class ZLKSystemService : public ZLKService {
  KIT_CLASS(ZLKSystemService, ZLKService);

 public:
  constexpr ZLKSystemService() = default;

  bool start(ZLKService* provider) override {
    ZLKService::start(provider);
    setPropertyByName("ZLKDiagnostics", ZLKSerializer::withCallback(write_classes));
    registerService();
    return true;
  }

  IoStatus setProperty(Ref<ZLKObject> key, Ref<ZLKObject> value, const ZLKService* requester) override {
    if (!key->isEqualTo(ZLKString("gZLKConfigLogMask")))
      return ZLKService::setProperty(key, value, requester);
    if (const auto mask = _ZLKDynamicCast<ZLKNumber>(value))
      zlk_log_mask = static_cast<u32>(mask->getValue());
    return IoStatus::ok;
  }

 private:
  static bool write_classes(ZLKSerialize& output) {
    const auto classes = ZLKArray::withCapacity(kClassCount);
    for (const ZLKMeta& record : zlk_classes) {
      const auto entry = ZLKDictionary::withCapacity(3);
      entry->setObject("name", ZLKString::withCStringNoCopy(record.name));
      entry->setObject("count", ZLKNumber::withNumber(record.live));
      entry->setObject("totalAllocCount", ZLKNumber::withNumber(record.total));
      classes->setObject(entry);
    }
    return classes->serialize(output);
  }
};

class ZLKSystemServiceClient : public ZLKEndpointInterfaceClientBase {
  KIT_CLASS(ZLKSystemServiceClient, ZLKEndpointInterfaceClientBase);

 public:
  constexpr ZLKSystemServiceClient() = default;

  bool start(ZLKService* provider) override {
    ZLKEndpointInterfaceClientBase::start(provider);
    registerService();
    return true;
  }

  void handleCommand(ZLKEndpointInterface& session, const ZLKCommand& command, Bytes payload) override {
    switch (command.type) {
      case kGetServices: getGlobalQueue().enqueue([command] { reply_with_services(command); }); return;
      case kPrintServices:
        printTree();
        command.reply(IoStatus::ok);
        return;
      default: ZLKEndpointInterfaceClientBase::handleCommand(session, command, payload); return;
    }
  }

  void handleReport(ZLKEndpointInterface&, u32 type, u64, Bytes payload) override {
    const auto log_services = [](u32 options) {
      getGlobalQueue().enqueue([options] {
        auto printer = ZLKSerialize::logPrinter(options);
        ZLKRootService::getRoot()->serialize(printer);
      });
    };
    if (type == kPrintServicesToLog) log_services(ZLKLogPrinter::kTree);
    if (type == kPrintServicesWithPropertiesToLog) log_services(ZLKLogPrinter::kTreeWithProperties);
    if (type == kPrintPropertyToLog) log_property(payload);
  }

  void handleResponse(ZLKEndpointInterface&, u64, IoStatus status, Bytes) override {
    zlk_log(kLogInfo, "%s: result:%#x", __func__, static_cast<u32>(status));
  }

 private:
  void log_property(Bytes request) {
    const auto wanted = _ZLKDynamicCast<ZLKDictionary>(ZLKUnserializeBinary(request));
    const Ref<ZLKString> key = wanted ? _ZLKDynamicCast<ZLKString>(wanted->getObject("key")) : nullptr;
    if (!key) {
      zlk_log(kLogErrors, "%s: PacketTypeGetPropertyLog: invalid key", __func__);
      return;
    }
    const Ref<ZLKString> name = _ZLKDynamicCast<ZLKString>(wanted->getObject("name"));
    getGlobalQueue().enqueue([this, key, name] {
      const Ref<ZLKService> service = name ? wait_for_service(*name) : Ref<ZLKService>(this);
      auto printer = ZLKSerialize::logPrinter();
      const auto value = service ? service->getProperty(*key) : nullptr;
      if (value) value->serialize(printer);
    });
  }

  // Waits up to a second for the service to register.
  Ref<ZLKService> wait_for_service(const ZLKString& name) {
    constexpr u64 kTimeout = 1'000'000;  // microseconds
    // An object of its own instead of a local variable, since the notification's function may still use it after
    // wait_for_service() has returned.
    struct Search : ZLKObject {
      Ref<ZLKService> service;
    };
    const auto workloop = getWorkloop();
    const auto search = make<Search>();
    const Ref<ZLKString> wanted = ZLKString::withCString(name.getCStringNoCopy());
    const auto watch =
        addNotification(ZLKServiceNotification::registered, [workloop, search, wanted](ZLKService& service) {
          if (!service.name()->isEqualTo(*wanted)) return;
          workloop->runAction([&] {
            if (!search->service) search->service = &service;
          });
          ZLKWorkloop::wakeup(search.get());
        });
    const auto found = workloop->runAction([&] {
      if (!search->service) ignore(workloop->sleep(search.get(), kTimeout));
      return search->service;
    });
    watch->remove();
    return found;
  }

  static void reply_with_services(const ZLKCommand& command) {
    auto output = ZLKSerialize::binarySerializer(0, ZLKSerialize::kAllowPlaceholders);
    const bool is_whole = ZLKRootService::getRoot()->serialize(output) &&
                          (!command.has_buffer() || output.bytes().size() <= command.response_size);
    if (is_whole)
      command.reply(IoStatus::ok, output.bytes());
    else
      command.reply(IoStatus::error);
  }
};

namespace {
constinit ZLKSystemService system_service;
constinit ZLKSystemServiceClient system_client;

constexpr Property kSessionProperties[] = {{"reg-chunk", 0}};
constexpr Property kSystemClientProperties[] = {{"endpoint", ServiceId::system_endpoint},
                                                {"ep-if-properties", std::span(kSessionProperties)}};
}  // namespace

TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord zlk_system_drivers[] = {
    make_static_driver(system_service, ServiceId::system, "system", ServiceId::platform_expert),
    make_static_driver(system_client, ServiceId::system_client, "system-zorc", ServiceId::system,
                       kSystemClientProperties),
};
