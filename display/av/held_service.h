// Base class of the services of a link. A service opens the service above it when it gets its first client, and closes
// it after its last client. If a service is terminated while a client has it open, it stays until it is closed. Its
// clients are notified, and the services below it are terminated in the same way. Meanwhile, the service can't be
// opened, and its link can't be started.
#pragma once
#include "display/av/base/log.h"
#include "kit/services/service.h"

class HeldService : public ZLKService {
 public:
  bool open(ZLKService& client) override;
  void close(ZLKService& client) override;
  void message(u32 type, u64 argument, ZLKService& sender) override;
  // Refuses new clients from now on. Called before `end` if other steps come first, such as stopping the link.
  void begin_to_leave();
  void end();
  bool is_leaving() const { return is_leaving_ || state() & kInactive; }

 protected:
  AVLogSettings log_;

 private:
  bool is_leaving_ = false, ends_when_closed_ = false;  // protected by the gate of the service's workloop
};
