// Measures how noise changes the contacts that the firmware finds, with and without the network.
#pragma once
#include <span>

#include "sense/touch/frame_kernel/frame_kernel.h"

// Returns the weights that cause the fewest false contacts, without losing more contacts than without the network. Also
// tries to subtract more or less noise than each of the trained networks.
FrameDenoisingWeights best_of(std::span<const FrameDenoisingWeights> trained, double pitch, u32 seed);

void print_effect_on_contacts(const FrameDenoisingWeights& weights, double pitch, u32 seed);
