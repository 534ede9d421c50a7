// The registers of the crown's sensor. Threads and interrupt handlers reach them over a channel of their own each, so that
// no handler waits for a thread.
#pragma once
#include <span>

#include "kernel/drivers/scm/records.h"
#include "kernel/scheduler/lock.h"

// Guards the sensor and all that is made of its frames among threads. Guards may be nested.
extern _ksq_lock merva_lock;

enum MervaRegister : u8 {
  kMervaIdentity = 0,
  kMervaStatus = 1,
  kMervaOutput = 5,
  kMervaExposure = 6,
  kMervaRate = 7,
  kMervaFirstOrder = 9,
  kMervaSecondOrder = 10,
};
constexpr u16 kMervaStopped = 0xFFFF;  // as a rate
constexpr u16 kMervaPixelOrder[] = {0x1632, 0x0457};

bool merva_registers_start();
bool merva_channel_configure(u32 channel, u32 parameter = 4);
void merva_seq_timing_defaults(scm_trigger* trigger);
void merva_seq_spi_defaults(scm_serial_request* request);

// What comes back takes the place of the words. The result is 1 if nothing was sent.
u32 merva_chip_xfer(u16 command, std::span<u16> words);
constexpr u32 kMervaMostWords = 11;

u16 merva_chip_read_reg(u32 address);  // all ones: it could not be read
u32 merva_chip_write_reg(u32 address, u16 value);

// What the chip forgets with its power or a reset.
u32 merva_chip_write_config();
extern u16 merva_output_word;    // register 5
extern u16 merva_exposure_word;  // register 6

u32 merva_chip_reset(u32 kind);  // 0: by its pin, 1: by a command
