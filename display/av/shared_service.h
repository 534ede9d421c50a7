// Base class of the services of a link. A service opens its provider when it gets its first client, and closes the
// provider after its last client. If a service is terminated while clients have it open, it notifies them, and the
// services below it are terminated in the same way. The service then ends when its last client closes it. Until then,
// no other client can open it, and its link can't be started.
#pragma once
#include "display/av/base/log.h"
#include "kit/services/service.h"

class SharedLinkService : public ZLKService {
 public:
  bool open(ZLKService& client) override;
  void close(ZLKService& client) override;
  void message(u32 type, u64 argument, ZLKService& sender) override;
  // Refuses new clients from now on. Called before `end` if other steps come first, such as stopping the link.
  void refuse_new_clients();
  void end();
  bool is_terminating() const { return is_terminating_ || state() & kInactive; }

 protected:
  AVLogSettings log_;

 private:
  bool is_terminating_ = false, ends_when_closed_ = false;  // protected by the gate of the service's workloop
};
