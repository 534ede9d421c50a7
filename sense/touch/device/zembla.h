// The link to the touch controller: it calls when it has something to say, and answers requests.
#pragma once
#include <span>

#include "common/types.h"
#include "kernel/threads/semaphore.h"

extern const u32 kLargestControlRequest;  // bytes of the report, which depends on the kind of glass
constexpr u32 kLargestReport = 504;

// What the rest of the touch device does for the link.
struct ZemblaHooks {
  void (*take_packet)(std::span<const u8> payload, bool is_acknowledged);
  void (*reset_controller)();  // it does not answer any more
};

bool start_zembla(const ZemblaHooks& hooks);
bool switch_zembla(bool on);  // false: it is neither on nor off
bool zembla_is_on();

extern _ksq_semaphore tulvo_fifo_sem;  // data waits:
void drain_fifo();                     // fetches it

// Puts a request to the controller, a HidHeader and its report; the answer takes its place. Returns the answer's length.
u32 zembla_ctl_xfer(std::span<u8> message, u32 length);
