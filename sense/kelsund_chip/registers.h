// The registers of the kelsund chip. Changes are collected and go out together; some go out at once.
#pragma once
#include "sense/front_ends/chip_registers.h"
#include "sense/front_ends/direct_requests.h"
#include "sense/platform/comm_status.h"

constexpr ChipField kKelsundChannels{0, 0x02, 0, 3}, kKelsundRunBit{0, 0x02, 15, 1},
    kKelsundFast{0, 0x03, 0, 1}, kKelsundRange{0, 0x06, 0, 3}, kKelsundMode{0, 0x09, 0, 1},
    kKelsundMarks{0, 0x0F, 0, 16}, kKelsundReference{0, 0x40, 0, 4}, kKelsundTrigger{0, 0x40, 15, 1},
    kKelsundChannelPair{0, 0xB6, 0, 2};
constexpr ChipField kelsund_channel_off(u32 channel) { return {0, static_cast<u8>(0x0C + channel), 15, 1}; }

extern ChipRegisters kls_registers;
// Registers that the host has had read, until it takes them or the chip starts anew.
extern ReadBack kls_read_back;

// The host's calibration, and what is written of it.
struct KelsundTrim {
  bool is_known;
  u8 bit, first, second, third, fourth;
};
extern KelsundTrim kelsund_trim;
void kls_apply_calibration();

// A chip that has not understood starts anew, and is told everything again. What nobody has passed on (not_now) goes out
// with all changes once the link is there.
CommStatus kls_shadow_flush();  // all changes
CommStatus kls_reg_write(const ChipField& field, u32 value);
CommStatus kls_reg_read(u16* to, u32 address, u32 count);
CommStatus kls_block_write(u32 address, const u16* values, u32 count);
