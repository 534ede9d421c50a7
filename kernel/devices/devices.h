// The device objects that every image has. The image's own file defines KSQ_dev_platform with the image's addresses;
// the platform's start fills in the others' windows.
#pragma once
#include "kernel/devices/mailbox.h"

struct Platform;

extern KSQ_dev_handle& KSQ_DEV_TIMEBASE;
extern KSQ_dev_handle& KSQ_dev_decrementer;
extern KSQ_dev_handle& KSQ_dev_timesync_0;
extern KSQ_dev_handle& KSQ_dev_wrapper_icu;  // the interrupt controller
extern KSQ_dev_handle& KSQ_dev_cjq;          // the coprocessor control block
extern KSQ_dev_handle& KSQ_dev_cjq_config;   // the wrapper's configuration
extern KSQ_dev_handle& KSQ_dev_syslog_mbi;
extern KSQ_dev_handle& KSQ_dev_kdebug_mbi;
extern Mailbox KSQ_DEV_WRAPPER_INBOX, KSQ_DEV_WRAPPER_OUTBOX;
extern Platform KSQ_dev_platform;

u64 KSQ_timebase_get_time(KSQ_dev_handle* timebase);  // microseconds
