// Settings that the device lists of both generations of sensing coprocessors share.
#pragma once
#include "chip/mailbox32.h"
#include "chip/sense.h"
#include "images/devices.h"
#include "sense/platform/devices.h"
#include "sense/platform/watchdog.h"

constexpr RegisterWindow power_gates(const chip::SensingAddressMap& map) {
  return {map.power_gates, chip::kPowerGatesSize};
}
// Only one of the seven interrupt groups for pins belongs to this coprocessor.
constexpr PinSettings kPinSettings{.reserved_groups = 0x77};
constexpr PowerDomainSettings power_domain(u32 on_mask, u32 status_mask, u64 poll_interval) {
  return {.on_mask = on_mask,
          .status_window = {chip::kPoweredDomainsRegister, 4},
          .status_mask = status_mask,
          .ready_value = 1,
          .poll_interval = poll_interval};
}
constexpr SequencerSettings sequencer_settings(SerialInterface& link, u32 first_line, u32 channels,
                                               u32 configuration = 0) {
  return {.parent = &link,
          .channels = channels,
          .done_line = first_line,
          .threshold_line = first_line + 2,
          .error_line = first_line + 4,
          .configuration = configuration};
}
