#include "sense/kelsund_chip/errors.h"

#include <algorithm>

SaturatingCounter kelsund_errors[kKelsundErrorCount], kelsund_statistics[kKelsundErrorCount];

void kelsund_count_error(KelsundError error) {
  ++kelsund_errors[error];
  ++kelsund_statistics[error];
}
void kelsund_clear_errors() { std::ranges::fill(kelsund_errors, SaturatingCounter()); }
