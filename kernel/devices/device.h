// Device objects. Each is a static object that begins with KSQ_dev_handle and reaches the operations of its class by
// position in the class's method run. Position 0 is the control operation.
#pragma once
#include "kernel/devices/registers.h"
#include "kernel/status.h"

struct KSQ_dev_handle;
using KSQ_dev_method = KSQ_status (*)(KSQ_dev_handle* device, u64 first, u64 second, u64 third);

// A register window: physical until it is mapped. Base 0: there is none.
struct RegisterWindow {
  u64 base = 0;
  u64 size = 0;
  u8 rdi_mapped = 0;
};

struct KSQ_dev_handle : RegisterWindow {
  const KSQ_dev_method* methods = nullptr;
};

// Selectors of the control operation that classes share. Any other answers KSQ_ST_NOT_SUPPORTED.
enum KSQ_dev_selector : u32 {
  KSQ_DEV_START = 1,
  KSQ_DEV_STOP = 2,
  KSQ_DEV_RESET = 3,
  KSQ_DEV_SUSPEND = 4,  // before a low-power state, the argument
  KSQ_DEV_RESUME = 5,   // after it
  KSQ_DEV_GET_METHOD = 8,
};

KSQ_status _ksq_dev_bad_method(KSQ_dev_handle* device, u64, u64, u64);  // stops the image
KSQ_status KSQ_dev_map_registers(RegisterWindow* window);               // once; later calls change nothing
bool KSQ_dev_is_mapped(const RegisterWindow* window);
void KSQ_dev_configure_mmio(KSQ_dev_handle* device, u64 base, u64 size);

// Method runs lie in a section of their own.
#define KSQ_METHODS [[gnu::section("_ksq_mtab"), gnu::used, gnu::aligned(8)]] constinit const KSQ_dev_method
