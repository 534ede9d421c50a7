// Device objects. Each device is a static object of a class that derives from KSQ_dev_handle and has named operations.
// A method table makes the same operations available by position (KSQ_device_methods.h), for callers that do not know
// the class. Position 0 is the control operation.
#pragma once
#include "kernel/devices/window.h"
#include "kernel/status.h"

struct KSQ_dev_handle;
// Returns a status or the requested value.
using KSQ_dev_method = u64 (*)(KSQ_dev_handle* device, u64 first, u64 second, u64 third);

struct KSQ_dev_handle : RegisterWindow {
  const KSQ_dev_method* methods = nullptr;

  constexpr KSQ_dev_handle() = default;
  constexpr explicit KSQ_dev_handle(const RegisterWindow& window, const KSQ_dev_method* run = nullptr)
      : RegisterWindow(window), methods(run) {}
};

extern const KSQ_dev_method kRegisterWindowMethods[1];  // for devices without operations of their own

// Selectors of the control operation that all classes share. Unknown selectors return KSQ_ST_NOT_SUPPORTED.
enum KSQ_dev_selector : u32 {
  KSQ_DEV_INIT = 1,
  KSQ_DEV_STOP = 2,
  KSQ_DEV_RESET = 3,
  KSQ_DEV_IDLE = 4,  // called before a low-power state; the argument is that state
  KSQ_DEV_WAKE = 5,  // called after the low-power state
  KSQ_DEV_GET_METHOD = 8,
};

KSQ_status KSQ_dev_map_registers(RegisterWindow* window);  // maps the registers at the first call
bool KSQ_dev_is_mapped(const RegisterWindow* window);
void KSQ_dev_configure_mmio(KSQ_dev_handle* device, u64 base, u64 size);
