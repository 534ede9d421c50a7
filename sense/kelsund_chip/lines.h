// The pins that go to the kelsund chip besides its bus. The host may take one over.
#pragma once
#include "sense/platform/comm_status.h"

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

void kls_line_set(KelsundLine line, bool level);          // unless the host holds it
CommStatus kls_line_drive(KelsundLine line, bool level);  // whoever holds it; not all have a driver
bool kls_line_get(KelsundLine line);
extern bool kls_line_is_held[kKelsundLines];

CommStatus kls_gpio44_set(bool level);  // low keeps the chip in its reset
void kls_pulse_reset();
