// Controls the clocks of a sequencer's SPI, and encodes its serial settings for the hardware.
#pragma once
#include <array>

#include "kernel/devices/device.h"
#include "kernel/drivers/scm/records.h"
#include "kernel/scheduler/lock.h"

struct SerialInterfaceSettings {
  u32 clocks[2] = {48'000'000, 24'000'000};  // in Hz; the second one also counts delays and the time limit
  u32 time_limit = 10'000;                   // in microseconds
  bool single_word = false;
};

using scm_serial_block = std::array<u32, 8>;

struct SerialInterface : KSQ_dev_handle, SerialInterfaceSettings {
  constexpr explicit SerialInterface(const RegisterWindow& window,
                                     const SerialInterfaceSettings& settings = {});

  _ksq_lock lock;
};

// Selectors 1, 3 and 5 start, reset and resume the device. 23 encodes an scm_serial_request into an scm_serial_block.
constexpr u32 KSQ_SCM_ENCODE = 23;
KSQ_status _ksq_scm_encode_config(SerialInterface* device, u32 selector, u64 argument, void* result);

extern const KSQ_dev_method kSerialInterfaceMethods[1];
constexpr SerialInterface::SerialInterface(const RegisterWindow& window,
                                           const SerialInterfaceSettings& settings)
    : KSQ_dev_handle(window, kSerialInterfaceMethods), SerialInterfaceSettings(settings) {}
