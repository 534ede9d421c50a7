// The start-up functions that run after the kernel and the coprocessor's own devices, in order. A file registers its
// function for its slot in the list:
//
//   bool start_optical_device() { ... }  // false: it failed
//   REGISTER_START(optical, start_optical_device);
//
// Slots without a function are skipped, so that an image only starts the folders that it contains.
#pragma once
#include "common/slots.h"

using SensingStartFunction = bool();
#define REGISTER_START(slot, function) FILL_SLOT(sensing_starts, slot, function)

// The slots in order, each with the message with which the image stops if its start fails (null: the image continues).
#define ALL_MODULE_START_SLOTS(SLOT)                                 \
  SLOT(watchdog, "[app]: watchdog intialization failure")            \
  SLOT(pins, "[app]: agpio initialization failure")                  \
  SLOT(coprocessor_power, "pwr_wqn_init failed")                     \
  SLOT(coprocessor_link, "wqn_comm_init failed")                     \
  SLOT(coprocessor_crash_log, "wqn_crashlog_init failed")            \
  SLOT(coprocessor_control, "wqn_control_init failed")               \
  SLOT(management_link, "scm_comm_init failed")                      \
  SLOT(always_on_link, "[app]: mbox initialization failure")         \
  SLOT(host_channel, "[app]: comm initialization failure")           \
  SLOT(sequencer, nullptr)                                           \
  SLOT(touch, "[app]: tulvo initialization failure")                 \
  SLOT(bridged_device, nullptr)                                      \
  SLOT(merva, nullptr)                                               \
  SLOT(plain_algorithms, nullptr)                                    \
  SLOT(optical_votes, nullptr)                                       \
  SLOT(accelerometer, "[app]: accel_svc initialization failure")     \
  SLOT(heart_rate, nullptr)                                          \
  SLOT(quolla, nullptr)                                              \
  SLOT(ferrane, nullptr)                                             \
  SLOT(kelsund, nullptr)                                             \
  SLOT(vandrel, "[vandrel] vd iface register failed")                \
  SLOT(front_end, "[optical]: orvane_pri initialization failure")    \
  SLOT(optical_core, "[optical]: orvane_pri initialization failure") \
  SLOT(optical, nullptr)

DECLARE_SLOTS(sensing_starts, SensingStartFunction, ALL_MODULE_START_SLOTS)

void start_modules();
