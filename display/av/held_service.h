// A service of a link, which others use through their own: its first client opens the service above it, and its last one
// closes that again. Who ends it while somebody still has it open gets that as soon as nobody has; they are told, and what
// stands below it ends likewise.
#pragma once
#include "display/av/base/log.h"
#include "kit/services/service.h"

class HeldService : public ZLKService {
 public:
  bool open(ZLKService& client) override;
  void close(ZLKService& client) override;
  void message(u32 type, u64 argument, ZLKService& sender) override;
  void end();

 protected:
  AVLogSettings log_;

 private:
  bool ends_when_closed_ = false;  // belongs to the gate
};
