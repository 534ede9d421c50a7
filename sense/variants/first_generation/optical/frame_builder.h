// Builds an optical frame from the chip's samples, according to the configuration in force.
#pragma once
#include "sense/optical/frame.h"
#include "sense/variants/first_generation/orvane/frame.h"

enum SampleType : u8 { kUnmodulatedSample = 2, kModulatedSample = 7 };  // values of OpticalSample::type
// Values of OpticalSample::second_type. Each frequency of modulated light has a code.
enum Modulation : u8 { kNoModulation = 4, kFirstModulation = 15, kLastModulation = 20 };

// Returns false if the chip has left a measurement out.
bool build_optical_frame(const OrvaneFrame& measured, u32 status, OpticalFrame& frame);
void set_expected_scan_pattern(u32 pattern);  // sets the scan pattern of all frames built from now on
