#include "kernel/devices/devices.h"

#include "soc/memory_map.h"

constinit InterruptController KSQ_dev_wrapper_icu;
constinit ControlBlock KSQ_dev_cjq;
constinit WrapperConfiguration KSQ_dev_cjq_config;
constinit Timebase KSQ_DEV_TIMEBASE;
constinit Decrementer KSQ_dev_decrementer(soc::map::kTimerLine);
constinit TimeSynchronisation KSQ_dev_timesync_0;
constinit Mailbox KSQ_DEV_WRAPPER_INBOX({}, {.main_line = soc::map::kInboxLine,
                                             .overflow_line = soc::map::kInboxOverflowLine,
                                             .underflow_line = soc::map::kInboxUnderflowLine,
                                             .rcv_only = true});
constinit Mailbox KSQ_DEV_WRAPPER_OUTBOX({}, {.kind = 0,
                                              .not_full_line = soc::map::kOutboxRoomLine,
                                              .overflow_line = soc::map::kOutboxOverflowLine,
                                              .underflow_line = soc::map::kOutboxUnderflowLine,
                                              .xmt_only = true});
