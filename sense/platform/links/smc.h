// Messages to the system management controller, which answers each one immediately.
#pragma once
#include "common/saturating.h"

struct smc_msg {
  u32 type = 0;  // only 0 is defined
  u64 word;
};
// Returns 1 if the controller has not understood or not answered the message.
u32 smc_ep_send_sync(const smc_msg* message);
void smc_ep_send(u64 word);  // does not wait for the answer

struct [[gnu::packed]] SmcReport {
  u64 longest;  // longest time that a message has taken, in microseconds
  u32 failed_sends, missing_answers, wrong_answers;
};
SmcReport smc_report();
