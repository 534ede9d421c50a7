#include "sense/platform/startup.h"

#include "kernel/host/crashlog.h"

#define MAY_BE_MISSING(place, ...) extern SensingStart* const start_of_##place [[gnu::weak]];
ALL_STARTS(MAY_BE_MISSING)

namespace {
struct Place {
  SensingStart* const* start;
  const char* failure;
};
#define RECORD(place, failure) {&start_of_##place, failure},
constexpr Place kPlaces[] = {ALL_STARTS(RECORD)};
}  // namespace

void start_modules() {
  for (const auto& [start, failure] : kPlaces)
    if (start && !(*start)() && failure) KSQ_abort("%s", failure);
}
