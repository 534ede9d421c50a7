/*
 * Ties the provider to the first and last client, and delays termination while clients remain.
 * Both flags are written only inside actions of the workloop, so opening, closing and ending don't
 * interleave. When the provider terminates, `message` calls `end`, which sends the same message on
 * to the clients; the last `close` then terminates the service.
 */
#include "display/av/shared_service.h"

#include "kit/services/registry.h"

bool SharedLinkService::open(ZLKService& client) {
  return getWorkloop()->runAction([&] {
    if (is_terminating()) return false;
    const auto provider = getProvider();
    const bool is_first = !isOpen();
    // For a later client the provider is already open, so only its presence is checked.
    const bool has_provider = provider && (!is_first || provider->open(*this));
    if (is_first) AV_DETAIL(kAvLifecycle, "handleOpen", "open: result=%d", has_provider);
    if (!has_provider) return false;
    if (ZLKService::open(client)) return true;
    if (is_first) provider->close(*this);
    return false;
  });
}

void SharedLinkService::close(ZLKService& client) {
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

void SharedLinkService::message(u32 type, u64 argument, ZLKService& sender) {
  const bool loses_provider = type == kProviderTerminating && getProvider().get() == &sender;
  if (loses_provider && !(state() & kInactive))
    end();
  else
    ZLKService::message(type, argument, sender);
}

void SharedLinkService::refuse_new_clients() {
  getWorkloop()->runAction([&] { is_terminating_ = true; });
}

void SharedLinkService::end() {
  getWorkloop()->runAction([&] {
    is_terminating_ = true;
    // Set before the clients are told, because a client that closes in response reaches `close`,
    // which reads this flag.
    ends_when_closed_ = isOpen();
    AV_DETAIL(kAvLifecycle, "didTerminate", "*defer=%d", ends_when_closed_);
    if (!ends_when_closed_) {
      terminate();
      return;
    }
    notify(ZLKServiceNotification::terminated, *this);
    send_to_all(kClients, kProviderTerminating, 0);
  });
}
