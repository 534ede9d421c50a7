// Records with which the host accesses the last colour block (prc.h).
#pragma once
#include "display/blocks/colour/calibration_stream.h"

constexpr u32 kPrcVersion = 2;

struct PrcCurves {
  u32 version;
  PanelResponseCurves curves;
  u16 reserved;
};
static_assert(sizeof(PrcCurves) == 1548);

struct PrcSettings {
  enum Part : u8 {
    kMode = 1 << 0,
    kPolarityPattern = 1 << 1,
    kSelectors = 1 << 2,
    // The purposes of these two registers are unknown.
    kUnknownRegister7C118 = 1 << 3,
    kUnknownRegister7C11C = 1 << 4,
    kTableX = 1 << 5,
    kTableY = 1 << 6,
    kAll = 0x7F
  };
  u32 version;
  u8 parts;  // the parts that the host sets
  u8 mode;   // the lowest two bits of the control word
  u8 polarity_pattern[64][3];
  u16 a, b;
  u8 selectors[3];
  u8 reserved[3];
  u32 value, h, g;
  u32 x[3 * 64];
  u8 y[33];
  u8 reserved2[3];
};
static_assert(sizeof(PrcSettings) == 1024);
