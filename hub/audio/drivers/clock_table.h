// The clocks and power domains of the audio hardware. Each has a register of its own, and those of a kind have the same
// fields in it, so a block is a row here and none has code.
#pragma once
#include <span>

#include "hub/audio/drivers/windows.h"

enum class Block : u8 {
  // Oscillators
  xi0,
  pllf,
  plla,
  // Power domains
  afab,
  adma,
  ashm,
  krov,
  mca0,
  mca1,
  reference0,
  reference1,
  low_power_decimator,
  // Clocks with a choice of sources and ratios
  krov_clock,
  mck0,
  mck1,
  ashm_clock,
  sns2,
  ref0,
  ref1,
  // A microphone's clock: choice, divider, second divider
  pre0,
  dvn0,
  dvm0,
  pre1,
  dvn1,
  dvm1,
  // Where clocks leave to
  lpdc,
  in0,
  opo0,
  in1,
  appd,
  pclk,
  none,
};
constexpr u32 kBlocks = static_cast<u32>(Block::none);

struct BlockKind {
  u32 type;          // four characters
  u32 on = 0;        // set while somebody uses it
  u32 reached = 0;   // the same number when it is
  u32 pending = 0;   // set until a change has been made
  u32 selector = 0;  // of an input
  u32 divider = 0;
  u32 clocked = 0;  // instead of `on`: its clock runs, but it has no power
  u32 reset = 0;    // while it is set
  u32 ungated = 0;  // the clock runs even if nothing needs it
};

struct ClockInput {
  Block source;
  u8 divisor = 1, multiplier = 1;
};

struct BlockRecord {
  u32 id;
  const BlockKind& kind;
  u32 offset;                            // of an oscillator: its frequency in Hz
  std::span<const ClockInput> inputs{};  // the selector is the position
  Block parent = Block::none;            // of a domain: powered before it
  AudioWindow window = AudioWindow::power_manager;
};

const BlockRecord& record_of(Block block);
