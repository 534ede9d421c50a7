#include "sense/platform/startup.h"

#include "kernel/crash.h"

OPTIONAL_SLOTS(sensing_starts, ALL_STARTS)

namespace {
struct StartSlot {
  SensingStart* const* start;
  const char* failure;
};
#define RECORD(slot, failure) {&sensing_starts::slot, failure},
constexpr StartSlot kStartSlots[] = {ALL_STARTS(RECORD)};
}  // namespace

void start_modules() {
  for (const auto& [start, failure] : kStartSlots)
    if (start && !(*start)() && failure) KSQ_abort("%s", failure);
}
