#include "hub/audio/drivers/clock_table.h"

#include <array>
#include <utility>

#include "hub/audio/drivers/clocks.h"

namespace {
using enum Block;

constexpr BlockKind kOscillator{.type = 'osc '};
constexpr BlockKind kDomain{.type = 'pmgr', .on = 0xF, .reached = 0xF0, .clocked = 4, .reset = 1u << 31};
constexpr BlockKind kClock{
    .type = 'clk ', .on = 1u << 31, .pending = 1 << 30, .selector = 0xF << 24, .ungated = 1 << 12};
constexpr BlockKind kChoice{.type = 'pdiv', .pending = 1 << 30, .selector = 1 << 24};
constexpr BlockKind kDivider{.type = 'cdiv', .on = 1 << 19, .pending = 1 << 18, .divider = 0x3FF};
constexpr BlockKind kOutput{.type = 'cfin', .on = 1u << 31, .pending = 1 << 30, .selector = 3 << 24};
constexpr BlockKind kGate{.type = 'pclk', .on = 1 << 0, .pending = 1 << 1};

constexpr ClockInput kKrov[] = {{plla}, {plla, 2}, {pllf}, {pllf, 2}, {pllf, 3}, {pllf, 4}};
constexpr ClockInput kMaster[] = {{plla, 2}, {pllf, 7}, {xi0}, {plla, 4}, {pllf, 14}, {xi0, 2}, {plla, 8}};
constexpr ClockInput kShims[] = {{plla, 2}, {plla, 3}, {plla, 4}, {plla, 6}, {plla, 8}, {plla, 16}};
constexpr ClockInput kSense[] = {{plla}, {pllf, 4}, {pllf, 14}, {plla, 6}, {plla, 10}};
constexpr ClockInput kReference[] = {{plla}, {pllf}, {pllf, 2}, {plla, 2}};
constexpr ClockInput kPre0[] = {{xi0}, {ref0}}, kPre1[] = {{xi0}, {ref1}};
constexpr ClockInput kDvn0[] = {{pre0, 1, 2}}, kDvm0[] = {{dvn0, 1, 2}};
constexpr ClockInput kDvn1[] = {{pre1, 1, 2}}, kDvm1[] = {{dvn1, 1, 2}};
constexpr ClockInput kDivided[] = {{dvn0}, {dvm0}, {dvn1}, {dvm1}};
constexpr ClockInput kInterfaces[] = {{in0}, {in1}};

constexpr BlockRecord kRecords[kBlocks] = {
    {'xi0 ', kOscillator, 24'000'000},
    {'pllf', kOscillator, 168'000'000},
    {'plla', kOscillator, 48'000'000},

    {'mck0', kClock, 0x35008, kMaster},
    {'mck1', kClock, 0x3500C, kMaster},
    {.id = 'krov',
     .kind = kClock,
     .offset = 0x35004,
     .inputs = kKrov,
     .setting = {.source = pllf, .frequency = 168'000'000}},
    {'ashm', kClock, 0x3505C, kShims},

    {'afab', kDomain, 0x88010},
    {'adma', kDomain, 0x88098, {}, afab},
    {'ashm', kDomain, 0x880A0, {}, afab},
    {'krov', kDomain, 0x88090, {}, ashm},
    {'mca0', kDomain, 0x880A8, {}, ashm},
    {'mca1', kDomain, 0x880B0, {}, ashm},

    {'sns2', kClock, 0x3502C, kSense},
    {'ref0', kClock, 0x35020, kReference},
    {'ref1', kClock, 0x35024, kReference},

    {'pre0', kChoice, 0x39810, kPre0},
    {'pre1', kChoice, 0x3981C, kPre1},
    {'dvn0', kDivider, 0x3980C, kDvn0},
    {'dvm0', kDivider, 0x39808, kDvm0},
    {'dvn1', kDivider, 0x39818, kDvn1},
    {'dvm1', kDivider, 0x39814, kDvm1},

    {'lpdc', kOutput, 0x39824, kDivided},
    {'in0 ', kOutput, 0x39828, kDivided},
    {'in1 ', kOutput, 0x39830, kDivided},
    {'opo0', kOutput, 0x3982C, kDivided},
    {'appd', kOutput, 0x39834, kInterfaces},

    {'ref0', kDomain, 0x88040},
    {'ref1', kDomain, 0x88048},
    {'lpd\0', kDomain, 0x88088},
    {'pclk', kGate, 0x500, {}, none, AudioWindow::control},
};

template <u32... index>
constexpr std::array<ClockBlock, kBlocks> make_blocks(std::integer_sequence<u32, index...>) {
  return {ClockBlock(kRecords[index])...};
}
constinit std::array blocks = make_blocks(std::make_integer_sequence<u32, kBlocks>());
}  // namespace

const BlockRecord& record_of(Block block) { return kRecords[static_cast<u8>(block)]; }
ClockBlock& clock_block(Block block) { return blocks[static_cast<u8>(block)]; }
std::span<ClockBlock> clock_blocks(Block first, Block last) {
  return std::span(blocks).subspan(static_cast<u8>(first),
                                   static_cast<u8>(last) - static_cast<u8>(first) + 1);
}
