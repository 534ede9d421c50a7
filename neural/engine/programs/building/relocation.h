// What has to change in task descriptors when they, or the data that they transfer, come to lie somewhere else.
#pragma once
#include <span>

#include "neural/protocol/task_descriptor.h"

using DescriptorText = std::span<u8>;

// The engine's transfers, by the registers that control them; the next register is where they begin.
constexpr u32 kTileSource = 0xC800 / 4, kTileDestination = 0x1'0800 / 4, kKernelSources = 8;
constexpr u32 kernel_source(u32 index) { return (0x1'8800 + 0x80 * index) / 4; }

DescriptorHeader& header_of(DescriptorText descriptor);
u32* find_register(DescriptorText descriptor, u32 index);        // null: the descriptor leaves it as it is
u32* start_of_transfer(DescriptorText descriptor, u32 control);  // null: it is not enabled

// The next descriptor of the chain.
void lead_to(DescriptorText descriptor, u32 offset, u32 size);

// Into the trace buffer, if there is one. The unit is "Addr" or "offset".
void trace_move(const char* transfer, const char* unit, u32 from, u32 to);
void trace_descriptor(DescriptorText descriptor);
