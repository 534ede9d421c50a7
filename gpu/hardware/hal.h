// The hardware layer's description of itself. It is in the firmware's memory, where debuggers find it by its name.
#pragma once
#include "gpu/protocol/layout.h"

struct KpqHalRecord {
  u32 pipes;
  Padding<0x4, 0x14> gap_4;
  u32 value_14;
  Padding<0x18, 0x1C> gap_18;
  u32 value_1c, value_20;
  Padding<0x24, 0x34> gap_24;
  u32 value_34;
  Padding<0x38, 0x68> gap_38;
  u64 value_68;
  Padding<0x70, 0x100> gap_70;
};
static_assert(sizeof(KpqHalRecord) == 0x100);
extern KpqHalRecord kpqHalRecord;

void kpqHALInit();

// A table of commands that can be referred to by number. It has no entries so far.
void kpqCommandLookupReset(u32 clear);
