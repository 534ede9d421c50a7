// The platform device: it starts the image's devices, route 0 and the system endpoints, and suspends and resumes the
// devices around low-power states. Each image defines KSQ_dev_platform with its addresses and hooks.
#pragma once
#include "kernel/devices/devices.h"
#include "kernel/threads/workloop.h"

struct Platform : KSQ_dev_handle {  // the window: the core's wrapper
  u64 cpu_physical_address = 0;     // the control block; patched by record CpAd
  RegisterWindow io{};              // the image's I/O window; patched by IOBA and IOSZ
  struct WrapperConfiguration {
    u32 a = 4, b = 1, c = 10, d = 1;
  } wrapper{};
  u32 decrementer_line = 0;
  u32 thread_report_size = 32;
  void (*suspend_hook)(u32 state) = nullptr;
  void (*resume_hook)(u32 state) = nullptr;
};

extern const KSQ_dev_method kPlatformMethods[];
extern KSQ_workloop ksq_ep_work;  // serves the system endpoints

void KSQ_platform_hibernate(u32 state);
void KSQ_platform_resume(u32 state);

// The application's hook on power changes; an image without one links an empty default. 2: running.
void KSQ_platform_set_minimum_power_state(u32 state);
KSQ_status KSQ_platform_get_chip_revision(u32* revision);
