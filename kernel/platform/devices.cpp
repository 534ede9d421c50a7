#include "kernel/platform/devices.h"

#include "chip/memory_map.h"

constinit InterruptController KSQ_dev_wrapper_icu;
constinit ControlBlock KSQ_dev_cjq;
constinit WrapperConfiguration KSQ_dev_cjq_config;
constinit Timebase KSQ_DEV_TIMEBASE;
constinit Decrementer KSQ_dev_decrementer(chip::kTimerLine);
constinit TimeSynchronisation KSQ_dev_timesync_0;
constinit Mailbox KSQ_DEV_WRAPPER_INBOX({}, {.main_line = chip::kInboxLine,
                                             .overflow_line = chip::kInboxOverflowLine,
                                             .underflow_line = chip::kInboxUnderflowLine,
                                             .rcv_only = true});
constinit Mailbox KSQ_DEV_WRAPPER_OUTBOX({}, {.kind = MailboxKind::to_host,
                                              .not_full_line = chip::kOutboxNotFullLine,
                                              .overflow_line = chip::kOutboxOverflowLine,
                                              .underflow_line = chip::kOutboxUnderflowLine,
                                              .xmt_only = true});
