// The platform device: it starts the image's devices, route 0 and the system endpoints, and suspends and resumes the
// devices around low-power states. Each image defines KSQ_dev_platform with its addresses and hooks.
#pragma once
#include "kernel/platform/devices.h"
#include "kernel/threads/workloop.h"

struct Platform : KSQ_dev_handle {  // the window: the core's wrapper; patched by record WrAd
  u64 cpu_physical_address = 0;     // the control block; patched by CpAd
  RegisterWindow io{};              // the image's I/O window; if it has none, IOBA and IOSZ may give one
  WrapperSettings wrapper{};
  u32 thread_report_size = 32;              // elements of the reports that list threads
  KSQ_workloop* report_workloop = nullptr;  // null: ksq_ep_work serves the IO reports
  void (*suspend_hook)(u32 state) = nullptr;
  void (*resume_hook)(u32 state) = nullptr;

  KSQ_status control(u32 selector, u64 argument, void* result);
  KSQ_status start();
  void suspend(u32 state);
  void resume(u32 state);

 private:
  void read_patches();
  void place_devices();
  KSQ_status map_windows();
};

extern const KSQ_dev_method kPlatformMethods[3];

void KSQ_platform_hibernate(u32 state);
void KSQ_platform_resume(u32 state);
// The same for KSQ_POWER_NAP on a core that keeps its registers. Such naps are many.
void _ksq_platform_begin_nap();
void _ksq_platform_end_nap();

// The application's hook on what the core is about to do. An image without one links an empty default.
enum KSQ_minimum_power_state : u32 {
  KSQ_MINIMUM_IDLE = 0,
  KSQ_MINIMUM_WAITING = 1,  // in the platform's own way
  KSQ_MINIMUM_RUNNING = 2,
};
void KSQ_platform_set_minimum_power_state(u32 state);

KSQ_status KSQ_platform_get_chip_revision(u32* revision);
