#include "sense/platform/startup.h"

#include "kernel/crash.h"

OPTIONAL_SLOTS(sensing_starts, ALL_MODULE_START_SLOTS)

namespace {
struct ModuleStartEntry {
  SensingStartFunction* const* start;
  const char* failure;
};
#define MODULE_START_ENTRY(slot, failure) {&sensing_starts::slot, failure},
constexpr ModuleStartEntry kModuleStartEntries[] = {ALL_MODULE_START_SLOTS(MODULE_START_ENTRY)};
}  // namespace

void start_modules() {
  for (const auto& [start, failure] : kModuleStartEntries)
    if (start && !(*start)() && failure) KSQ_abort("%s", failure);
}
