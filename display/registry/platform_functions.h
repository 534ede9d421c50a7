// Functions of the host's services that control hardware of the display. A function must be bound once, by its service
// and name. Then it can be called:
//
//   const auto enable = UPVAFProxy::withService('PROV', "function-lcd_enable", 'LCDf');
//   if (enable) enable->call(on, 0, nullptr);
#pragma once
#include <array>
#include <functional>

#include "display/library/ref_counted.h"
#include "display/protocol/status.h"
#include "kernel/scheduler/lock.h"

namespace GXV {

class UPVAFProxy : public RefCounted {
 public:
  using BoundCallback =
      std::function<void(Ref<UPVAFProxy>)>;  // called with null if the host has no such function

  // Returns null if the host has no such function.
  static Ref<UPVAFProxy> withService(u32 service, const char* name, u32 function);
  static GXVStatus withServiceAsync(u32 service, const char* name, u32 function, BoundCallback bound);

  UPVAFProxy(u32 function, u32 handle) : function_(function), handle_(handle) {}
  u32 type_tag() const override { return 'VAFP'; }

  // Calls the function. Some functions return their result later, with a call of the host. `result` must stay valid
  // until then.
  GXVStatus call(u64 argument, u64 input, u64* result) const;

 private:
  ~UPVAFProxy() override;

  const u32 function_, handle_;
};

// Connects the proxies with the host. Before a function can be called, it must be bound: the host searches for it by
// its name and returns a handle. The host can report the handle, or the result of a call, after the request has
// returned. Until then, this class stores the callback or the address for the result.
class PlatformFunctionRelay {
 public:
  static constexpr u32 kLcd = 'LCDf', kCompensation = 'PCCf';

  static PlatformFunctionRelay& instance();

  GXVStatus bind(u32 service, const char* name, u32 function, UPVAFProxy::BoundCallback bound);
  GXVStatus callPlatformFunction(u32 handle, u32 function, u64 argument, u64 input, u64* result);

  // Called by the host when a binding is complete or a function has returned its result.
  void allocate_record_callback(u32 id, bool is_bound, u32 function);
  void complete(u32 function, u64 value, u64 result);

 private:
  static constexpr u32 kMaxBindings = 32;  // the maximum number of bindings; their IDs start at 1

  _ksq_lock lock_;  // protects `bindings_`
  std::array<UPVAFProxy::BoundCallback, kMaxBindings> bindings_;
  u64 *lcd_result_ = nullptr, *compensation_result_ = nullptr;
};

}  // namespace GXV
