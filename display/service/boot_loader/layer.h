// Converts the boot loader's description of a layer to the one that the framebuffer uses.
#pragma once
#include "display/protocol/boot_requests.h"
#include "display/protocol/status.h"
#include "display/service/boot_loader/command_records.h"

constexpr u32 kBootLayerCount = 3;
u32 boot_layer_slot(u32 layer);  // returns the layer's index in a swap

// Adds the layer to the swap. Stores the layer's properties in `surface`. Also stores the address of the layer's pixels
// in `queue`, which contains the addresses of all surfaces.
GXVStatus fill_swap_layer(CommandRecordQueue& queue, const BootLayer& layer, GXVSwap& swap,
                          GXV::Surface& surface);
