#include <iterator>

#include "gpu/main/threads.h"
#include "gpu/memory/init_data.h"
#include "gpu/reports/log.h"
#include "kernel/core/cpu.h"
#include "kernel/image/version.h"

namespace {
constexpr char kCoprocessorNames[][15] = {"INVALID",       "Quelt-CJQ1",   "Stoval-CJQ2",
                                          "Stoval-CJQ3",   "Stoval-CJQ4",  "Stoval-CJQ4.1",
                                          "Renvo",         "Stoval-CJQ5",  "",
                                          "Borrel-CJQ2",   "Borrel2-CJQ3", "Borrel-CJQ4",
                                          "Borrel-CJQ4.1", "Borrel-CJQ5"};
}  // namespace

void kpqPrintBanner() {
  if (kpqStateArea->banner_shown) return;
  kpqStateArea->banner_shown = 1;
  const u32 type = _ksq_arch_get_core_type();
  kpqLog("GFX %s FW %s! (%s)",
         type < std::size(kCoprocessorNames) ? kCoprocessorNames[type] : "Unknown CJQ version", "cold booted",
         __ksq_version_string);
}
