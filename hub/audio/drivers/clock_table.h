// Clocks and power domains of the audio hardware. Each has one register, and all blocks of a kind use the same fields
// in it, so a block is just a row of this table.
#pragma once
#include <span>

#include "hub/audio/drivers/windows.h"

enum class ClockBlockId : u8 {
  // Oscillators
  xi0,
  pllf,
  plla,
  // Clocks with selectable source and divider
  mck0,
  mck1,
  krov_clock,
  ashm_clock,
  // Power domains
  afab,
  adma,
  ashm,
  krov,
  mca0,
  mca1,
  // Clocks for the microphones, which have a source and a divider like `mck0`
  sns2,
  ref0,
  ref1,
  // Selectors (pre), dividers (dvn), and second dividers (dvm)
  pre0,
  pre1,
  dvn0,
  dvm0,
  dvn1,
  dvm1,
  // Outputs of the clocks
  lpdc,
  in0,
  in1,
  opo0,
  appd,
  // Power domains of the clock outputs
  reference0,
  reference1,
  low_power_decimator,
  pclk,
  none,
};
constexpr u32 kClockBlockCount = static_cast<u32>(ClockBlockId::none);

// Except for `type`, these are masks of the fields in the register of a block; 0: the block has no such field.
struct ClockBlockKind {
  u32 type;          // four-character code
  u32 on = 0;        // switches the block on: set while the block has users
  u32 reached = 0;   // shows the value of the field `on` that the hardware has applied
  u32 pending = 0;   // set while a change is in progress
  u32 selector = 0;  // selects the source of a clock: position in ClockBlockDescriptor::inputs
  u32 divider = 0;
  u32 clocked = 0;  // set instead of `on` if only the block's clock is needed; the block itself has no power
  u32 reset = 0;    // set while the block is in reset
  u32 ungated = 0;  // the clock runs even if no device needs it
};

struct ClockInput {
  ClockBlockId source;
  u8 divisor = 1, multiplier = 1;
};

struct [[gnu::packed]] ClockBlockSetting {
  ClockBlockId source = ClockBlockId::none;
  u32 frequency = 0;      // in Hz; ignored by blocks that only select a source
  bool is_gated = false;  // the clock runs only while a device needs it
};

struct ClockBlockDescriptor {
  u32 id;
  const ClockBlockKind& kind;
  u32 offset;  // offset of the block's register; for an oscillator, its frequency in Hz
  std::span<const ClockInput> inputs{};  // in the order of the selector values (ClockBlockKind::selector)
  ClockBlockId parent =
      ClockBlockId::none;  // parent of a power domain, which must be powered before the domain
  AudioRegisterWindow window = AudioRegisterWindow::power_manager;
  ClockBlockSetting setting{};  // default setting
};

const ClockBlockDescriptor& clock_block_descriptor(ClockBlockId block);
