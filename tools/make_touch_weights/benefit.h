// Measures how noise changes the contacts that the firmware finds, with and without the network.
#pragma once
#include "sense/touch/frame_kernel/frame_kernel.h"

void print_benefit(const FrameKernelWeights& weights, double pitch, u32 seed);
