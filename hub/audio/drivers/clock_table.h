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
  // Clocks with a choice of sources and ratios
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
  // Around the microphones: such clocks, too
  sns2,
  ref0,
  ref1,
  // a choice, a divider, a second divider
  pre0,
  pre1,
  dvn0,
  dvm0,
  dvn1,
  dvm1,
  // where clocks leave to
  lpdc,
  in0,
  in1,
  opo0,
  appd,
  // and their power domains
  reference0,
  reference1,
  low_power_decimator,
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

struct [[gnu::packed]] BlockSetting {
  Block source = Block::none;
  u32 frequency = 0;      // Hz; of no meaning where a source has a single ratio
  bool is_gated = false;  // it only runs while something needs it
};

struct BlockRecord {
  u32 id;
  const BlockKind& kind;
  u32 offset;                            // of an oscillator: its frequency in Hz
  std::span<const ClockInput> inputs{};  // the selector is the position
  Block parent = Block::none;            // of a domain: powered before it
  AudioWindow window = AudioWindow::power_manager;
  BlockSetting setting{};  // unless somebody sets another
};

const BlockRecord& record_of(Block block);
