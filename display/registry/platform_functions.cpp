#include "display/registry/platform_functions.h"

#include <utility>

#include "display/library/log.h"
#include "display/link/link.h"
#include "display/protocol/driver_calls.h"
#include "kernel/crash.h"

namespace GXV {

Ref<UPVAFProxy> UPVAFProxy::withService(u32 service, const char* name, u32 function) {
  if (const u32 handle = call_host(driver_calls::bind_function, service, name, function, false))
    return make<UPVAFProxy>(function, handle);
  log_error("%s: %s is not bound\n", __func__, name);
  return nullptr;
}

GXVStatus UPVAFProxy::withServiceAsync(u32 service, const char* name, u32 function, BoundCallback bound) {
  return PlatformFunctionRelay::instance().bind(service, name, function, std::move(bound));
}

UPVAFProxy::~UPVAFProxy() { call_host(driver_calls::release_function, handle_); }

GXVStatus UPVAFProxy::call(u64 argument, u64 input, u64* result) const {
  return PlatformFunctionRelay::instance().callPlatformFunction(handle_, function_, argument, input, result);
}

PlatformFunctionRelay& PlatformFunctionRelay::instance() {
  static PlatformFunctionRelay relay;
  return relay;
}

// Requests a proxy for the function `name` of one of the host's services; `bound` is called with the result. The host
// may report the result on another stream before this function has stored `bound`, so the lock is held until then.
GXVStatus PlatformFunctionRelay::bind(u32 service, const char* name, u32 function,
                                      UPVAFProxy::BoundCallback bound) {
  const LockGuard lock(lock_);
  const u32 id = call_host(driver_calls::bind_function, service, name, function, true);
  if (!id) {
    log_error("%s: %s is not bound\n", "withServiceAsync", name);
    return GXV_ERROR;
  }
  if (id <= kMaxBindings) bindings_[id - 1] = std::move(bound);
  return GXV_OK;
}

void PlatformFunctionRelay::allocate_record_callback(u32 id, bool is_bound, u32 function) {
  constexpr const char* kLogName =
      "void GXV::PlatformFunctionRelay::allocate_record_callback(uint32_t, bool, uint32_t)";
  if (id == 0 || id > kMaxBindings) KSQ_abort("%s: invalid ID: %u", kLogName, id);
  const UPVAFProxy::BoundCallback bound = [&] {
    const LockGuard lock(lock_);
    return std::exchange(bindings_[id - 1], nullptr);
  }();
  if (!bound) KSQ_abort("%s: no callback found", kLogName);
  if (!is_bound) call_host(driver_calls::release_function, id);
  bound(is_bound ? make<UPVAFProxy>(function, id) : nullptr);
}

GXVStatus PlatformFunctionRelay::callPlatformFunction(u32 handle, u32 function, u64 argument, u64 input,
                                                      u64* result) {
  u64 place = 0;  // address for the result, which the host sends back together with the result
  if (function == kLcd) {
    lcd_result_ = result;
    input = 0;
  } else if (function == kCompensation) {
    compensation_result_ = result;
  } else {
    place = reinterpret_cast<u64>(result);
  }
  return host_error_to_gxv_status(
      call_host(driver_calls::call_function, handle, argument, input, place).code);
}

void PlatformFunctionRelay::complete(u32 function, u64 value, u64 result) {
  if (function == kLcd) {
    if (u64* const place = std::exchange(lcd_result_, nullptr)) *place = result;
  } else if (function == kCompensation) {
    if (u64* const place = std::exchange(compensation_result_, nullptr)) *place = static_cast<u32>(value);
  }
}

}  // namespace GXV
