#include "sense/platform/startup.h"

#include "kernel/crash.h"

OPTIONAL_SLOTS(sensing_starts, ALL_START_SLOTS)

namespace {
struct ModuleStart {
  SensingStartFunction* const* start;
  const char* failure;
};
#define MODULE_START_ENTRY(slot, failure) {&sensing_starts::slot, failure},
constexpr ModuleStart kModuleStarts[] = {ALL_START_SLOTS(MODULE_START_ENTRY)};
}  // namespace

void start_modules() {
  for (const auto& [start, failure] : kModuleStarts)
    if (start && !(*start)() && failure) KSQ_abort("%s", failure);
}
