#include "sense/platform/startup.h"

#include "kernel/crash.h"

OPTIONAL_SLOTS(sensing_starts, ALL_STARTS)

namespace {
struct Place {
  SensingStart* const* start;
  const char* failure;
};
#define RECORD(place, failure) {&sensing_starts::place, failure},
constexpr Place kPlaces[] = {ALL_STARTS(RECORD)};
}  // namespace

void start_modules() {
  for (const auto& [start, failure] : kPlaces)
    if (start && !(*start)() && failure) KSQ_abort("%s", failure);
}
