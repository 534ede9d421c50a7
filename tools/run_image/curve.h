// Draws samples as a text curve, with the time running downwards.
#pragma once
#include <span>

#include "common/types.h"

void draw_curve(std::span<const s16> samples, u32 samples_per_line);
