// The pins that go to the kelsund chip besides its bus. The host may take one over.
#pragma once
#include "common/types.h"

enum KelsundLine : u32 {
  kKelsundLineE,
  kKelsundLineA,
  kKelsundLineB,
  kKelsundLineC,
  kKelsundLineD,
  kKelsundLines
};

struct KelsundLineUse {
  u16 pin;
  enum Kind : u8 { unused, driven, configured_and_driven, own_function } kind;
};
extern const KelsundLineUse kelsund_lines[kKelsundLines];  // the watch model's

void kls_line_set(KelsundLine line, bool level);   // unless the host holds it
u32 kls_line_drive(KelsundLine line, bool level);  // whoever holds it; 1: it has no driver
bool kls_line_get(KelsundLine line);
extern bool kls_line_is_held[kKelsundLines];

bool kls_gpio44_set(u32 level);  // 0 keeps the chip in its reset; true: it has failed
void kls_pulse_reset();
