// Samples as a curve of text, the time downwards.
#pragma once
#include <span>

#include "common/types.h"

void draw_curve(std::span<const s16> samples, u32 samples_per_line);
