// The system management controller, which takes words and answers each at once.
#pragma once
#include "common/saturating.h"

struct smc_msg {
  u32 type = 0;  // the only one
  u64 word;
};
u32 smc_ep_send_sync(const smc_msg* message);  // 1: it was not understood, or there is no answer

struct [[gnu::packed]] SmcReport {
  u64 longest;  // microseconds
  u32 failed_sends, missing_answers, wrong_answers;
};
SmcReport smc_report();
