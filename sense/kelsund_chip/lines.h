// Control pins of the kelsund chip in addition to its bus. The host can take over a pin.
#pragma once
#include "sense/platform/comm_status.h"

enum KelsundLine : u32 {
  kKelsundHostLine,
  kKelsundRunLine,
  kKelsundAlwaysLowLine,
  kKelsundRunLine2,
  kKelsundStreamLine,
  kKelsundLineCount
};

struct KelsundLineConfig {
  u16 pin;
  enum Kind : u8 { unused, driven, configured_and_driven, input_if_low } kind;
};
extern const KelsundLineConfig kelsund_lines[kKelsundLineCount];  // defined separately for each watch model

void kls_line_set(KelsundLine line, bool level);  // has no effect while the host controls the line
// Drives the line even while the host controls it, if the watch uses this line.
CommStatus kls_line_drive(KelsundLine line, bool level);
bool kls_line_get(KelsundLine line);
extern bool kls_line_is_held[kKelsundLineCount];

CommStatus kls_gpio44_set(bool level);  // low holds the chip in reset
void kls_pulse_reset();
