// The device objects that every image has. The image defines KSQ_dev_platform, which contains the addresses; the
// platform's start-up code passes them to the other devices.
#pragma once
#include "kernel/devices/dev_kic.h"
#include "kernel/drivers/mailboxes/mailbox.h"
#include "kernel/platform/dev_cjq_v2.h"
#include "kernel/platform/dev_wrapper_config.h"
#include "kernel/time/armv8_decrementer.h"
#include "kernel/time/generic_timebase.h"
#include "kernel/time/timesync.h"

struct Platform;

extern Platform KSQ_dev_platform;
