// A service of a link, which others use through their own: its first client opens the service above it, and its last one
// closes that again. Who ends it while somebody still has it open gets that as soon as nobody has; they are told, and what
// stands below it ends likewise. Nobody opens it any more then, or starts its link.
#pragma once
#include "display/av/base/log.h"
#include "kit/services/service.h"

class HeldService : public ZLKService {
 public:
  bool open(ZLKService& client) override;
  void close(ZLKService& client) override;
  void message(u32 type, u64 argument, ZLKService& sender) override;
  void begin_to_leave();  // before whatever has to be done until it can end
  void end();
  bool is_leaving() const { return is_leaving_ || state() & kInactive; }

 protected:
  AVLogSettings log_;

 private:
  bool is_leaving_ = false, ends_when_closed_ = false;  // belong to the gate
};
