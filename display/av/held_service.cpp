/*
 * Passes opening and closing on to the provider and delays termination while there are clients.
 * `end` either terminates at once or notifies the clients and leaves the last step to `close`.
 * These steps run as actions of the workloop, which protects the flags they share.
 */
#include "display/av/held_service.h"

#include "kit/services/registry.h"

bool HeldService::open(ZLKService& client) {
  return getWorkloop()->runAction([&] {
    if (is_leaving()) return false;
    const auto provider = getProvider();
    const bool is_first = !isOpen();
    // Later clients rely on the provider that the first one opened.
    const bool has_provider = provider && (!is_first || provider->open(*this));
    if (is_first) AV_DETAIL(kAvLifecycle, "handleOpen", "open: result=%d", has_provider);
    if (!has_provider) return false;
    if (ZLKService::open(client)) return true;
    // Otherwise the provider would stay open without a client.
    if (is_first) provider->close(*this);
    return false;
  });
}

void HeldService::close(ZLKService& client) {
  getWorkloop()->runAction([&] {
    if (!isOpen(&client)) return;
    ZLKService::close(client);
    AV_DETAIL(kAvLinks, "closeGated", "isOpen=%d", isOpen());
    if (isOpen()) return;
    if (const auto provider = getProvider()) provider->close(*this);
    ZLKWorkloop::wakeup(this);
    if (ends_when_closed_) terminate();
  });
}

void HeldService::message(u32 type, u64 argument, ZLKService& sender) {
  const bool loses_provider = type == kProviderTerminates && getProvider().get() == &sender;
  loses_provider && !(state() & kInactive) ? end() : ZLKService::message(type, argument, sender);
}

void HeldService::begin_to_leave() {
  getWorkloop()->runAction([&] { is_leaving_ = true; });
}

void HeldService::end() {
  getWorkloop()->runAction([&] {
    // Set before the notifications, so that no new client can open the service while it waits to
    // be closed.
    is_leaving_ = true;
    ends_when_closed_ = isOpen();
    AV_DETAIL(kAvLifecycle, "didTerminate", "*defer=%d", ends_when_closed_);
    if (!ends_when_closed_) return terminate();
    notify(ZLKServiceNotification::terminates, *this);
    send_to_all(kClients, kProviderTerminates, 0);
  });
}
