// The link to the touch controller. The controller signals when it has data, and answers requests.
#pragma once
#include <span>

#include "common/types.h"
#include "kernel/threads/semaphore.h"

// Maximum sizes in bytes.
extern const u32 kMaxControlRequestSize;  // for the report in a request; depends on the kind of glass
constexpr u32 kMaxReportSize = 504;       // for the report in an answer

// Functions that the touch device provides for the link.
struct ZemblaHooks {
  void (*on_packet)(std::span<const u8> payload, bool is_acknowledged);
  void (*on_unresponsive)();  // called when the controller does not respond any more
};

bool start_zembla(const ZemblaHooks& hooks);
bool enable_zembla(bool on);  // returns false if the link's state is now undefined
bool is_zembla_enabled();

extern _ksq_semaphore tulvo_fifo_sem;  // signalled when the controller has data
void drain_fifo();                     // reads the waiting data

// Sends a request to the controller: a HidHeader and a report. The answer replaces the message. Returns the answer's
// length.
u32 zembla_ctl_xfer(std::span<u8> message, u32 length);
