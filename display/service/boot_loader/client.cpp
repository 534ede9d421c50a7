// The session that receives the requests of the host's boot loader. A request may have to wait for the display, so it
// never runs on the thread that receives messages.
#include "kit/endpoints/client.h"

#include <algorithm>
#include <functional>
#include <memory>

#include "display/library/log.h"
#include "display/service/boot_loader/interface.h"
#include "kit/services/driver.h"

class VelkoPYXDisplayServiceZORClient : public ZLKEndpointInterfaceClientBase {
  KIT_CLASS(VelkoPYXDisplayServiceZORClient, ZLKEndpointInterfaceClientBase);

 public:
  constexpr VelkoPYXDisplayServiceZORClient() = default;

  void handleCommand(ZLKEndpointInterface& session, const ZLKCommand& command, Bytes payload) override {
    PYXIgnixInterface* const display = PYXIgnixInterface::instance();
    if (!display) return;  // the boot loader repeats its request after a while
    if (command.type != kBootRequestPacketType || payload.empty()) {
      if (command.type != kBootRequestPacketType)
        log_error("%s: Bad packet type %d\n", "validateInput", command.type);
      else
        log_error("%s: Bad pointers / sizes\n", "validateInput");
      log_error("%s: Bad packet!", "handleCommand");
      ZLKEndpointInterfaceClientBase::handleCommand(session, command, payload);
      return;
    }
    const auto kept = ZLKMutableData::withBytes(payload);
    if (!kept) {
      command.reply(IoStatus::no_memory);
      return;
    }
    auto request = [display, command, kept] {
      constexpr u32 kDefaultSize = 512, kMaxSize = 8192;
      const u32 capacity = command.response_size ? command.response_size : kDefaultSize;
      std::vector<u8> answer(std::min(capacity, kMaxSize));
      std::size_t length = 0;
      const IoStatus status = display->dispatch(kept->bytes(), answer, length);
      command.reply(status, std::as_bytes(std::span(answer).first(length)));
    };
    if (!PYXIgnixInterface::request_may_block(payload)) {
      getGlobalQueue().enqueue(std::move(request));
      return;
    }
    if (!run_on_new_thread(std::move(request))) command.reply(IoStatus::no_resources);
  }

 private:
  using Action = std::function<void()>;

  // Runs the request on a new thread, which ends with the request. Returns false if too many of these threads are
  // running.
  bool run_on_new_thread(Action work) {
    constexpr u32 kMax = 8;
    if (__atomic_add_fetch(&waiting_, 1, __ATOMIC_RELAXED) <= kMax) {
      const auto run = [](void* argument) {
        const std::unique_ptr<PendingRequest> waiting(static_cast<PendingRequest*>(argument));
        waiting->work();
        __atomic_sub_fetch(&waiting->client.waiting_, 1, __ATOMIC_RELAXED);
      };
      auto waiting = std::make_unique<PendingRequest>(PendingRequest{*this, std::move(work)});
      if (KSQ_thread_create("disp0-wait", run, waiting.get(), nullptr, kKitStackSize, kKitThreadPriority)) {
        static_cast<void>(waiting.release());
        return true;
      }
    }
    __atomic_sub_fetch(&waiting_, 1, __ATOMIC_RELAXED);
    return false;
  }
  struct PendingRequest {
    VelkoPYXDisplayServiceZORClient& client;
    Action work;
  };

  u32 waiting_ = 0;  // number of threads with a request that may have to wait for the display
};

namespace {
constinit VelkoPYXDisplayServiceZORClient client;
constexpr Property kSessionProperties[] = {{"interface-id", 0}};
constexpr Property kClientProperties[] = {{"endpoint", ServiceId::display_endpoint},
                                          {"ep-if-properties", std::span(kSessionProperties)}};
}  // namespace

TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord display_client_driver = make_static_driver(client, ServiceId::display_client, "disp0-zorc",
                                                           ServiceId::display, kClientProperties);
