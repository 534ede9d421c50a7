// The start-up functions that run after the kernel and the coprocessor's own devices, in order. A file registers its
// function for its place in the list:
//
//   bool start_optical_device() { ... }  // false: it failed
//   START(optical, start_optical_device);
//
// Places without a function are skipped, so that an image only starts the folders that it contains.
#pragma once
#include "common/places.h"

using SensingStart = bool();
#define START(place, function) TAKE_PLACE(sensing_starts, place, function)

// The places in order, each with the message with which the image stops if its start fails (null: the image continues).
#define ALL_STARTS(PLACE)                                             \
  PLACE(watchdog, "[app]: watchdog intialization failure")            \
  PLACE(pins, "[app]: agpio initialization failure")                  \
  PLACE(coprocessor_link, "wqn_comm_init failed")                     \
  PLACE(coprocessor_crash_log, "wqn_crashlog_init failed")            \
  PLACE(coprocessor_power, "pwr_wqn_init failed")                     \
  PLACE(coprocessor_control, "wqn_control_init failed")               \
  PLACE(management_link, "scm_comm_init failed")                      \
  PLACE(always_on_link, "[app]: mbox initialization failure")         \
  PLACE(host_channel, "[app]: comm initialization failure")           \
  PLACE(sequencer, nullptr)                                           \
  PLACE(touch, "[app]: tulvo initialization failure")                 \
  PLACE(bridged_device, nullptr)                                      \
  PLACE(merva, nullptr)                                               \
  PLACE(plain_algorithms, nullptr)                                    \
  PLACE(optical_votes, nullptr)                                       \
  PLACE(accelerometer, "[app]: accel_svc initialization failure")     \
  PLACE(heart_rate, nullptr)                                          \
  PLACE(quolla, nullptr)                                              \
  PLACE(ferrane, nullptr)                                             \
  PLACE(kelsund, nullptr)                                             \
  PLACE(vandrel, "[vandrel] vd iface register failed")                \
  PLACE(front_end, "[optical]: orvane_pri initialization failure")    \
  PLACE(optical_core, "[optical]: orvane_pri initialization failure") \
  PLACE(optical, nullptr)

DECLARE_PLACES(sensing_starts, SensingStart, ALL_STARTS)

void start_modules();
