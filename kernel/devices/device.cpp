#include "kernel/devices/device.h"

#include "kernel/devices/method_run.h"
#include "kernel/memory/vm.h"

KSQ_METHODS kRegisterWindowMethods[1] = {_ksq_dev_bad_method};

KSQ_status KSQ_dev_map_registers(RegisterWindow* handle) {
  KSQ_ASSERT(handle != nullptr, "handle != 0");
  if (!handle->rdi_mapped && handle->base) {
    const u64 address = _ksq_vm_map_device_memory(handle->base, handle->size ? handle->size : 1);
    if (!address) return KSQ_ST_NO_MEMORY;
    handle->base = address;
  }
  handle->rdi_mapped = 1;
  return KSQ_ST_OK;
}

bool KSQ_dev_is_mapped(const RegisterWindow* window) { return window->rdi_mapped; }

void KSQ_dev_configure_mmio(KSQ_dev_handle* device, u64 base, u64 size) {
  static_cast<RegisterWindow&>(*device) = {base, size};
}

u64 _ksq_dev_bad_method(KSQ_dev_handle* device, u64, u64, u64) {
  KSQ_abort("!Mthd:%p", static_cast<void*>(device));
}

KSQ_status _ksq_dev_common_control(std::span<const KSQ_dev_method> run, u32 selector, u64 position,
                                   void* result) {
  if (selector != KSQ_DEV_GET_METHOD) return KSQ_ST_NOT_SUPPORTED;
  if (position >= run.size()) return KSQ_ST_INVALID;
  *static_cast<KSQ_dev_method*>(result) = run[position];
  return KSQ_ST_OK;
}
