// Registers of the kelsund chip. Most changes are collected and written together; some are written immediately.
#pragma once
#include "sense/front_ends/direct_requests.h"
#include "sense/front_ends/front_end_registers.h"
#include "sense/platform/comm_status.h"

constexpr RegisterField kKelsundChannels{0, 0x02, 0, 3}, kKelsundRunBit{0, 0x02, 15, 1},
    kKelsundFastSampleRate{0, 0x03, 0, 1}, kKelsundMeasurementRange{0, 0x06, 0, 3},
    kKelsundMode{0, 0x09, 0, 1}, kKelsundHostMarkedPeriods{0, 0x0F, 0, 16},
    kKelsundReferenceSample{0, 0x40, 0, 4}, kKelsundTrigger{0, 0x40, 15, 1},
    kKelsundChannelPair{0, 0xB6, 0, 2};
constexpr RegisterField kelsund_channel_disable(u32 channel) {
  return {0, static_cast<u8>(0x0C + channel), 15, 1};
}

extern FrontEndRegisters kls_registers;
// Store the values of all registers before the host controls the chip directly, and restore them afterwards.
void kls_store_settings();
void kls_restore_settings();
// Register values for the host, kept until it fetches them or the chip restarts.
extern ReadBackBuffer kls_read_back;

// The host's calibration, and the values derived from it.
struct KelsundTrimCalibration {
  bool is_known;
  u8 bit, first, second, third, fourth;
};
extern KelsundTrimCalibration kelsund_trim;
void kls_apply_calibration();

// If the chip does not accept a command, it is restarted and configured again. If the link is not ready, the values
// are written later together with all other changes.
CommStatus kls_shadow_flush();  // writes all changes
CommStatus kls_reg_write(const RegisterField& field, u32 value);
CommStatus kls_reg_read(u16* to, u32 address, u32 count);
CommStatus kls_block_write(u32 address, const u16* values, u32 count);
