#include "kernel/core/cpu.h"

#include <algorithm>

#include "chip/memory_map.h"
#include "common/fields.h"
#include "kernel/core/context.h"
#include "kernel/core/translation.h"
#include "kernel/crash.h"
#include "kernel/image/patches.h"
#include "kernel/options.h"

namespace {
constexpr u32 kLowestCoreType = 2, kHighestCoreType = 14;
// The core of emulators that do not simulate the chip. It has no implementation-defined settings.
constexpr u32 kEmulatorCoreId = 0x410F'D0C0;
static_assert(chip::core_identification(kHighestCoreType) == KSQ_CORE_IDENTIFICATION(kHighestCoreType));

// Implementation-defined registers.
union ExecutionControl {
  u64 word = 0;
  Bit64<0> ignores_hints;
  Bit64<1> issues_vectors_singly;
  Bit64<2> orders_device_reads;
  Bit64<3> drains_stores_before_waits;
  Bit64<4> prefetches_within_pages;
  Bit64<5> flushes_predictions_on_return;
};
union CorePageControl {
  u64 word = 0;
  Bit64<0> has_small_pages;
};

void set_execution_control(u32 type) {
  ExecutionControl control{KSQ_READ_REGISTER(s3_0_c15_c0_0)};
  control.orders_device_reads = 1;
  control.drains_stores_before_waits = 1;
  if (type == 2) {
    control.prefetches_within_pages = 1;
    control.flushes_predictions_on_return = 1;
  }
  if (__ksq_patch_armv8_ignorenthint.read()) control.ignores_hints = 1;
  if (type == 10 && __ksq_patch_armv8_single_issue_neon.read()) control.issues_vectors_singly = 1;
  KSQ_WRITE_REGISTER(s3_0_c15_c0_0, control.word);
}

void set_page_size() {
  CorePageControl control{KSQ_READ_REGISTER(s3_0_c15_c0_1)};
  control.has_small_pages = kPageSize == 4096;
  KSQ_WRITE_REGISTER(s3_0_c15_c0_1, control.word);
}
}  // namespace

u32 _ksq_arch_get_core_type() {
  const u64 identification = KSQ_READ_REGISTER(midr_el1);
  const u32 model = identification & ~KSQ_CORE_REVISION;
  if (model == kEmulatorCoreId) return kHighestCoreType;
  for (u32 type = kLowestCoreType; type <= kHighestCoreType; ++type)
    if (model == chip::core_identification(type)) return type;
  KSQ_abort("!MIDR: 0x%llx", static_cast<unsigned long long>(identification));
}

void _ksq_arch_configure_cpu() {
  const u32 type = _ksq_arch_get_core_type();
  if (type == 2 || type == 9 || type == 10) set_execution_control(type);
  if (type <= 12 && type != 7 && type != 8) set_page_size();
  if (const u32 frequency = __ksq_patch_armv8_timer_frequency.read())
    KSQ_WRITE_REGISTER(cntfrq_el0, frequency);
}
