#include "hub/audio/drivers/clock_table.h"

#include <array>
#include <utility>

#include "hub/audio/drivers/clocks.h"

namespace {
using enum ClockBlockId;

constexpr ClockBlockKind kOscillator{.type = 'osc '};
constexpr ClockBlockKind kPowerDomain{
    .type = 'pmgr', .on = 0xF, .reached = 0xF0, .clocked = 4, .reset = 1u << 31};
constexpr ClockBlockKind kSelectableClock{
    .type = 'clk ', .on = 1u << 31, .pending = 1 << 30, .selector = 0xF << 24, .ungated = 1 << 12};
constexpr ClockBlockKind kSelector{.type = 'pdiv', .pending = 1 << 30, .selector = 1 << 24};
constexpr ClockBlockKind kDivider{.type = 'cdiv', .on = 1 << 19, .pending = 1 << 18, .divider = 0x3FF};
constexpr ClockBlockKind kOutput{.type = 'cfin', .on = 1u << 31, .pending = 1 << 30, .selector = 3 << 24};
constexpr ClockBlockKind kGate{.type = 'pclk', .on = 1 << 0, .pending = 1 << 1};

constexpr ClockInput kKrovClockInputs[] = {{plla}, {plla, 2}, {pllf}, {pllf, 2}, {pllf, 3}, {pllf, 4}};
constexpr ClockInput kMasterClockInputs[] = {{plla, 2},  {pllf, 7}, {xi0},    {plla, 4},
                                             {pllf, 14}, {xi0, 2},  {plla, 8}};
constexpr ClockInput kShimClockInputs[] = {{plla, 2}, {plla, 3}, {plla, 4}, {plla, 6}, {plla, 8}, {plla, 16}};
constexpr ClockInput kSensingClockInputs[] = {{plla}, {pllf, 4}, {pllf, 14}, {plla, 6}, {plla, 10}};
constexpr ClockInput kReferenceClockInputs[] = {{plla}, {pllf}, {pllf, 2}, {plla, 2}};
constexpr ClockInput kPre0Inputs[] = {{xi0}, {ref0}}, kPre1Inputs[] = {{xi0}, {ref1}};
constexpr ClockInput kDvn0Inputs[] = {{pre0, 1, 2}}, kDvm0Inputs[] = {{dvn0, 1, 2}};
constexpr ClockInput kDvn1Inputs[] = {{pre1, 1, 2}}, kDvm1Inputs[] = {{dvn1, 1, 2}};
constexpr ClockInput kDividedClocks[] = {{dvn0}, {dvm0}, {dvn1}, {dvm1}};
constexpr ClockInput kInterfaceClocks[] = {{in0}, {in1}};

constexpr ClockBlockDescriptor kClockBlockDescriptors[kClockBlockCount] = {
    {'xi0 ', kOscillator, 24'000'000},
    {'pllf', kOscillator, 168'000'000},
    {'plla', kOscillator, 48'000'000},

    {'mck0', kSelectableClock, 0x35008, kMasterClockInputs},
    {'mck1', kSelectableClock, 0x3500C, kMasterClockInputs},
    {.id = 'krov',
     .kind = kSelectableClock,
     .offset = 0x35004,
     .inputs = kKrovClockInputs,
     .setting = {.source = pllf, .frequency = 168'000'000}},
    {'ashm', kSelectableClock, 0x3505C, kShimClockInputs},

    {'afab', kPowerDomain, 0x88010},
    {'adma', kPowerDomain, 0x88098, {}, afab},
    {'ashm', kPowerDomain, 0x880A0, {}, afab},
    {'krov', kPowerDomain, 0x88090, {}, ashm},
    {'mca0', kPowerDomain, 0x880A8, {}, ashm},
    {'mca1', kPowerDomain, 0x880B0, {}, ashm},

    {'sns2', kSelectableClock, 0x3502C, kSensingClockInputs},
    {'ref0', kSelectableClock, 0x35020, kReferenceClockInputs},
    {'ref1', kSelectableClock, 0x35024, kReferenceClockInputs},

    {'pre0', kSelector, 0x39810, kPre0Inputs},
    {'pre1', kSelector, 0x3981C, kPre1Inputs},
    {'dvn0', kDivider, 0x3980C, kDvn0Inputs},
    {'dvm0', kDivider, 0x39808, kDvm0Inputs},
    {'dvn1', kDivider, 0x39818, kDvn1Inputs},
    {'dvm1', kDivider, 0x39814, kDvm1Inputs},

    {'lpdc', kOutput, 0x39824, kDividedClocks},
    {'in0 ', kOutput, 0x39828, kDividedClocks},
    {'in1 ', kOutput, 0x39830, kDividedClocks},
    {'opo0', kOutput, 0x3982C, kDividedClocks},
    {'appd', kOutput, 0x39834, kInterfaceClocks},

    {'ref0', kPowerDomain, 0x88040},
    {'ref1', kPowerDomain, 0x88048},
    {'lpd\0', kPowerDomain, 0x88088},
    {'pclk', kGate, 0x500, {}, none, AudioRegisterWindow::control},
};

template <u32... index>
constexpr std::array<ClockBlock, kClockBlockCount> make_blocks(std::integer_sequence<u32, index...>) {
  return {ClockBlock(kClockBlockDescriptors[index])...};
}
constinit std::array blocks = make_blocks(std::make_integer_sequence<u32, kClockBlockCount>());
}  // namespace

const ClockBlockDescriptor& clock_block_descriptor(ClockBlockId block) {
  return kClockBlockDescriptors[static_cast<u8>(block)];
}
ClockBlock& clock_block(ClockBlockId block) { return blocks[static_cast<u8>(block)]; }
std::span<ClockBlock> clock_blocks(ClockBlockId first, ClockBlockId last) {
  return std::span(blocks).subspan(static_cast<u8>(first),
                                   static_cast<u8>(last) - static_cast<u8>(first) + 1);
}
