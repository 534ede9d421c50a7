// Runs from the first C++ code at virtual addresses until the application's main().
#include <span>

#include "kernel/assert.h"
#include "kernel/boot/hooks.h"
#include "kernel/core/context.h"
#include "kernel/core/cpu.h"
#include "kernel/core/translation.h"
#include "kernel/core/wait.h"
#include "kernel/exceptions/exception.h"
#include "kernel/host/crashlog_sections.h"
#include "kernel/image/link.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/mmu.h"
#include "kernel/memory/vm.h"
#include "kernel/protocol/image_information.h"

int main();
extern "C" {
extern const ImageInformation _UUID;
[[noreturn]] void ksq_start_anywhere(u64 loader_argument);
}

namespace {
alignas(16) u8 thread_block[64];  // contains errno; the C library finds it through TPIDR_EL0
ThreadFrame start_up_frame;

bool is_mmu_on() { return KSQ_READ_REGISTER(sctlr_el1) & 1; }

void install_vectors() {
  KSQ_WRITE_REGISTER(tpidr_el0, thread_block);
  KSQ_WRITE_REGISTER(tpidrro_el0, &start_up_frame);
  asm volatile("msr spsel, #1\n mov sp, %0\n msr spsel, #0" ::"r"(__ksq_crt_irq_stack_top) : "memory");
  KSQ_WRITE_REGISTER(vbar_el1, _ksq_arch_vectors);
  asm volatile("isb\n msr daifclr, #4" ::: "memory");  // enables asynchronous aborts
}

// Marks the image as started; called after its memory was initialised. The flag is cleaned from the cache, since the
// start-up code reads it without the cache.
void mark_image_started() {
  _arm_resume_flag = KSQ_RESUME_READY;
  KSQ_cache_clean(&_arm_resume_flag, sizeof _arm_resume_flag);
}

void run(std::span<const KSQ_constructor> constructors) {
  for (const KSQ_constructor constructor : constructors) constructor();
}
}  // namespace

extern "C" [[noreturn]] void _ksq_arm_start_bootstrap_area(u64 data_slide, u64* /*level2_table*/,
                                                           u64* /*level3_tables*/, u64 /*boot_area_size*/,
                                                           u64 /*virtual_base*/, u64 loader_argument, u64) {
  // An image's own entry code may call this function while the MMU is off.
  if (!is_mmu_on()) ksq_start_anywhere(loader_argument);
  install_vectors();
  _ksq_arch_configure_cpu();
  KSQ_platform_clear_zerofill();
  arm_copy_init_data();
  _ksq_mmu_init(data_slide);
  _ksq_vm_init();
  ignore(KSQ_mmu_unmap(virtual_page(__ksq_exc_stack), 1));  // below the start-up stack, to detect overflows
  _ksq_image_information = &_UUID;
  _ksq_arch_cache_init();
  mark_image_started();
  __stack_chk_guard_setup();
  run({__ksq_constructors_start, __ksq_constructors_end});
  run({__ksq_mod_init_start, __ksq_mod_init_end});
  main();
  _ksq_stop(KSQ_STOP_MAIN_RETURNED);
}
