// Accesses the registers of the crown's sensor. Threads and interrupt handlers use separate channels, so that no
// handler has to wait for a thread.
#pragma once
#include <span>

#include "kernel/drivers/scm/records.h"
#include "kernel/scheduler/lock.h"

// Threads hold this lock while they use the sensor or data derived from its frames. It may be locked recursively.
extern _ksq_lock merva_lock;

enum MervaRegister : u8 {
  kMervaIdentityRegister = 0,
  kMervaStatusRegister = 1,
  kMervaOutputRegister = 5,
  kMervaExposureRegister = 6,
  kMervaRateRegister = 7,
  kMervaFirstPixelOrderRegister = 9,
  kMervaSecondPixelOrderRegister = 10,
};
constexpr u16 kMervaStoppedRate = 0xFFFF;  // the rate that stops the sensor
constexpr u16 kMervaPixelOrder[] = {0x1632, 0x0457};

bool merva_start_register_access();
bool merva_channel_configure(u32 channel, u32 parameter = 4);
void merva_seq_timing_defaults(scm_trigger* trigger);
void merva_seq_spi_defaults(scm_serial_request* request);

// The received words replace the sent ones. Returns 1 if nothing was sent.
u32 merva_chip_xfer(u16 command, std::span<u16> words);
constexpr u32 kMervaMaxTransferWords = 11;

u16 merva_chip_read_reg(u32 address);  // all bits set: the register could not be read
u32 merva_chip_write_reg(u32 address, u16 value);

// Writes the settings that the chip loses with a reset or without power.
u32 merva_chip_write_config();
extern u16 merva_output_word;    // value of register 5
extern u16 merva_exposure_word;  // value of register 6

enum MervaResetMethod : u8 { kMervaResetByPin, kMervaResetByCommand };
u32 merva_chip_reset(u32 kind);  // `kind` is a MervaResetMethod; others have no effect
