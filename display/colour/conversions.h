// Matrices between colour spaces for the colour stages of the hardware
#pragma once
#include <array>

#include "common/types.h"

// Pre-offsets, coefficients by row, post-offsets; all with 28 fractional bits
using ConversionCoefficients = std::array<s32, 15>;

enum ColourConversion : u32 {
  kNoConversion = 0,
  kInvertColours = 1,
  kLuma = 2,  // writes the luma to all channels
  kMeanToAllChannels = 3,
  kInvertedLumaToAllChannels = 4,
  kRgbToYcc601Full = 5,
  kRgbToYcc601 = 6,
  kRgbToYcc709Full = 7,
  kRgbToYcc709 = 8,
  kFullToLimited = 9,
  kExtendedRangeToRgb = 10,
  kYcc601FullToRgb = 11,
  kYcc601ToRgb = 12,
  kYcc709FullToRgb = 13,
  kYcc709ToRgb = 14,
  kYcc709ToRgb10Bit = 15,
  kYcc601ToRgbDuplicate = 16,
  kHalfRangeYccToRgb = 17,
  kRgbToYcc2020Narrow = 18,
  kRgbToYcc2020 = 19,
  kRgbToYcc2020Full = 20,
  kYcc2020ToRgb = 21,
  kYcc2020ToRgb12Bit = 22,
  kYcc2020FullToRgb = 23,
  k709ToP3 = 24,  // this and the next three convert linear light
  kP3To709 = 25,
  kP3To2020 = 26,
  k2020ToP3 = 27,
  kP3ToPanel = 28,  // converts from P3 to the colours of the panel; set by the pipe
  kRgbToLms = 29,
  kLmsToIpt = 30,
  kConversionCount
};

const ConversionCoefficients& get_CSC(u32 conversion);
void set_panel_conversion(const ConversionCoefficients& set);
