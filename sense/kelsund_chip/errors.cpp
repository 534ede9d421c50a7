#include "sense/kelsund_chip/errors.h"

#include <algorithm>

Saturating kelsund_errors[kKelsundErrors], kelsund_statistics[kKelsundErrors];

void kelsund_count(KelsundError error) {
  ++kelsund_errors[error];
  ++kelsund_statistics[error];
}
void kelsund_clear_errors() { std::ranges::fill(kelsund_errors, Saturating()); }
