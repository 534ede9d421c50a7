// The platform device. It starts the image's devices, the mailbox route to the host and the system endpoints, and
// suspends and resumes the devices around low-power states. Each image defines KSQ_dev_platform with its addresses and
// hooks.
#pragma once
#include "kernel/platform/devices.h"
#include "kernel/threads/workloop.h"

// The handle's window is that of the coprocessor's wrapper: the hardware block with its mailbox, interrupt controller
// and clocks. The loader can set its address with the patch record WrAd (kernel/image/patch.h).
struct Platform : KSQ_dev_handle {
  // Address of the control block; the loader can set it with the patch record CpAd.
  u64 cpu_physical_address = 0;
  // The image's I/O window; if there is none, the patch records IOBA and IOSZ may define one.
  RegisterWindow io{};
  CoreWrapperSettings wrapper{};
  u32 thread_report_size = 32;  // number of elements in reports about threads
  // Handles the host's requests for IO reports; null: ksq_ep_work does.
  KSQ_workloop* report_workloop = nullptr;
  void (*suspend_hook)(u32 state) = nullptr;
  void (*resume_hook)(u32 state) = nullptr;

  KSQ_status control(u32 selector, u64 argument, void* result);
  KSQ_status start();
  void suspend(u32 state);
  void resume(u32 state);

 private:
  void read_patches();
  void configure_devices();
  KSQ_status map_register_windows();
};

extern const KSQ_dev_method kPlatformMethods[3];

void KSQ_platform_hibernate(u32 state);
void KSQ_platform_resume(u32 state);
// Count the time between these two calls as sleep, in the duty cycle and in the accounts of the threads. Interrupts
// must be masked. The functions above and below already call them.
void _ksq_platform_account_sleep();
void _ksq_platform_account_waking();
// Optimised functions for entering and leaving KSQ_POWER_NAP on a core that keeps its registers, since such naps are
// frequent.
void _ksq_platform_begin_nap();
void _ksq_platform_end_nap();

// An application defines KSQ_platform_set_minimum_power_state() to be notified of the core's next state. The default
// does nothing.
enum KSQ_minimum_power_state : u32 {
  KSQ_MINIMUM_IDLE = 0,
  KSQ_MINIMUM_WAITING = 1,  // idle in the mode KSQ_PLATFORM_WAITS
  KSQ_MINIMUM_RUNNING = 2,
};
void KSQ_platform_set_minimum_power_state(u32 state);

KSQ_status KSQ_platform_get_chip_revision(u32* revision);
