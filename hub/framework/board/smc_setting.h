// A value that is written to a key of the system management controller. While the controller is busy or does not
// answer, the write is repeated until the newest value has been accepted.
//
//   SMCSetting measures_{'BMST', sizeof(u8)};
//   ignore(measures_.write(true));
#pragma once
#include "hub/framework/board/smc_keys.h"
#include "hub/framework/run_loops/run_loop.h"

class SMCSetting {
 public:
  constexpr SMCSetting(u32 key, u32 length) : key_(key), length_(length) {}

  // Writes a new value. Can be called from any thread. A caller that passes a completion gets the result, and has to
  // repeat a failed write itself.
  IoStatus write(u32 value, SMCKeyRequest::Completion completion = nullptr, void* context = nullptr) {
    value_ = value;
    return completion ? send(completion, context) : send(on_response, this);
  }

 private:
  IoStatus send(SMCKeyRequest::Completion completion, void* context) const;
  void retry_send() { ignore(send(on_response, this)); }
  static void on_response(void* self, IoStatus status, const void*, u64);

  const u32 key_, length_;
  volatile u32 value_ = 0;  // the newest value
  TimerRunLoopEventSource again_{};
};
