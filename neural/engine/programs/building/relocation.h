// Adjusts task descriptors after they, or the data that they transfer, have been moved.
#pragma once
#include <span>

#include "neural/protocol/task_descriptor.h"

using TaskDescriptorBytes = std::span<u8>;

// Control registers of the engine's transfers: one for reading tiles, one for writing them, and kKernelSourceCount for
// reading kernel data. The register after each of them contains the start address.
constexpr u32 kTileSourceRegister = 0xC800 / 4, kTileDestinationRegister = 0x1'0800 / 4,
              kKernelSourceCount = 8;
constexpr u32 kernel_source_register(u32 index) { return (0x1'8800 + 0x80 * index) / 4; }

DescriptorHeader& header_of(TaskDescriptorBytes descriptor);
u32* find_register(TaskDescriptorBytes descriptor,
                   u32 index);  // null: the descriptor does not set this register
u32* transfer_address_register(TaskDescriptorBytes descriptor,
                               u32 control);  // null: the transfer is not enabled

// Links the descriptor to the next one in its chain, which has the given offset and size.
void link_to_next(TaskDescriptorBytes descriptor, u32 offset, u32 size);

// Write to the trace buffer, if there is one. `unit` is "Addr" or "offset".
void trace_relocation(const char* transfer, const char* unit, u32 from, u32 to);
void trace_descriptor(TaskDescriptorBytes descriptor);
