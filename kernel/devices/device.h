// Device objects. Each is a static object of a class that derives from KSQ_dev_handle and has named operations. Its
// method run makes the same operations reachable by position (KSQ_device_methods.h), for callers that know no more than
// that it is a device. Position 0 is the control operation.
#pragma once
#include "kernel/devices/window.h"
#include "kernel/status.h"

struct KSQ_dev_handle;
// The result is a status word, or the value that the operation is asked for.
using KSQ_dev_method = u64 (*)(KSQ_dev_handle* device, u64 first, u64 second, u64 third);

struct KSQ_dev_handle : RegisterWindow {
  const KSQ_dev_method* methods = nullptr;

  constexpr KSQ_dev_handle() = default;
  constexpr explicit KSQ_dev_handle(const RegisterWindow& window, const KSQ_dev_method* run = nullptr)
      : RegisterWindow(window), methods(run) {}
};

extern const KSQ_dev_method kWindowMethods[1];  // of devices that are no more than a window

// Selectors of the control operation that classes share. Any other answers KSQ_ST_NOT_SUPPORTED.
enum KSQ_dev_selector : u32 {
  KSQ_DEV_INIT = 1,
  KSQ_DEV_STOP = 2,
  KSQ_DEV_RESET = 3,
  KSQ_DEV_IDLE = 4,  // before a low-power state, the argument
  KSQ_DEV_WAKE = 5,  // after it
  KSQ_DEV_GET_METHOD = 8,
};

KSQ_status KSQ_dev_map_registers(RegisterWindow* window);  // once; later calls change nothing
bool KSQ_dev_is_mapped(const RegisterWindow* window);
void KSQ_dev_configure_mmio(KSQ_dev_handle* device, u64 base, u64 size);
