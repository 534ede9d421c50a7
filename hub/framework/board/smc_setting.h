// A value that the system's management controller is to have under some key. While it is busy or does not listen, it is told
// again, until it has taken the newest one.
//
//   SMCSetting measures_{'BMST', sizeof(u8)};
//   ignore(measures_.write(true));
#pragma once
#include "hub/framework/board/smc_keys.h"
#include "hub/framework/run_loops/run_loop.h"

class SMCSetting {
 public:
  constexpr SMCSetting(u32 key, u32 length) : key_(key), length_(length) {}

  // From any thread. Who gives a completion hears how it went, and tries again himself.
  IoStatus write(u32 value, SMCKeyRequest::Completion completion = nullptr, void* context = nullptr) {
    value_ = value;
    return completion ? send(completion, context) : send(take_answer, this);
  }

 private:
  IoStatus send(SMCKeyRequest::Completion completion, void* context) const;
  void send_again() { ignore(send(take_answer, this)); }
  static void take_answer(void* self, IoStatus status, const void*, u64);

  const u32 key_, length_;
  volatile u32 value_ = 0;  // the newest, whoever wants it
  TimerRunLoopEventSource again_{};
};
