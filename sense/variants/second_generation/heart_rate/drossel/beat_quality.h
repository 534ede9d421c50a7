// Estimates the heart rate from the last beats, and how reliable the estimate is.
#pragma once
#include <array>
#include <optional>
#include <span>

#include "sense/variants/second_generation/heart_rate/drossel/beats.h"

void insertion_sort_f32(u32 count, float* list);
float drossel_percentile(std::span<const float> sorted, float fraction);  // interpolates between entries

struct BeatQuality {
  u32 heart_rate;
  s32 confidence;  // in percent
  // How alike even and odd peaks are: if every second peak is different, it may not be a beat.
  float regularity;
  float spread;  // spread of the peaks' heights in relation to their mean
  float score;   // combines `regularity` and `spread`; the higher it is, the more likely the peaks are beats
};

// Sorts the valid intervals; zeros follow them. Returns nothing if there are too few.
using BeatIntervals = std::array<float, DrosselBeats::kMaxBeats>;
std::optional<BeatQuality> evaluate_beats(const DrosselBeats& beats, BeatIntervals& sorted);
