#include "sense/platform/startup.h"

#include "kernel/crash.h"

OPTIONAL_SLOTS(sensing_starts, ALL_START_SLOTS)

namespace {
struct StartSlot {
  SensingStartFunction* const* start;
  const char* failure;
};
#define START_SLOT_ENTRY(slot, failure) {&sensing_starts::slot, failure},
constexpr StartSlot kStartSlots[] = {ALL_START_SLOTS(START_SLOT_ENTRY)};
}  // namespace

void start_modules() {
  for (const auto& [start, failure] : kStartSlots)
    if (start && !(*start)() && failure) KSQ_abort("%s", failure);
}
