#include "kernel/platform/devices.h"

#include "chip/memory_map.h"

constinit InterruptController KSQ_dev_wrapper_icu;
constinit ControlBlock KSQ_dev_cjq;
constinit CoreWrapperConfiguration KSQ_dev_cjq_config;
constinit Timebase KSQ_DEV_TIMEBASE;
constinit Decrementer KSQ_dev_decrementer(chip::kTimerInterrupt);
constinit TimeSynchronisation KSQ_dev_timesync_0;
constinit Mailbox KSQ_DEV_WRAPPER_INBOX({}, {.main_line = chip::kInboxInterrupt,
                                             .overflow_line = chip::kInboxOverflowInterrupt,
                                             .underflow_line = chip::kInboxUnderflowInterrupt,
                                             .rcv_only = true});
constinit Mailbox KSQ_DEV_WRAPPER_OUTBOX({}, {.kind = MailboxKind::to_host,
                                              .not_full_line = chip::kOutboxNotFullInterrupt,
                                              .overflow_line = chip::kOutboxOverflowInterrupt,
                                              .underflow_line = chip::kOutboxUnderflowInterrupt,
                                              .xmt_only = true});
