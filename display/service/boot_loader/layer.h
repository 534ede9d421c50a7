// The boot loader's description of a layer, as the framebuffer knows layers.
#pragma once
#include "display/protocol/boot_requests.h"
#include "display/protocol/status.h"
#include "display/service/boot_loader/command_records.h"

constexpr u32 kBootLayers = 3;
u32 boot_layer_slot(u32 layer);  // among the swap's layers

// Adds the layer to the swap. The surface learns what it shows, and the queue where that lies.
GXVStatus fill_swap_layer(CommandRecordQueue& queue, const BootLayer& layer, GXVSwap& swap,
                          GXV::Surface& surface);
