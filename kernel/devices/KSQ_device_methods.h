// Calls device operations by their position in the method table.
#pragma once
#include "kernel/devices/device.h"

template <typename Result = KSQ_status, typename... Arguments>
Result _ksq_dev_call(KSQ_dev_handle* device, u32 position, Arguments... arguments) {
  const KSQ_dev_method _fn = device->methods ? device->methods[position] : nullptr;
  KSQ_CHECK(_fn != nullptr, "_fn != 0");
  const u64 words[3]{(u64)arguments...};
  return static_cast<Result>(_fn(device, words[0], words[1], words[2]));
}

// Calls one method of a device, with checked argument types. A device class declares a DeviceMethod for each of its
// methods that are called by their position:
//
//   struct Methods { static constexpr DeviceMethod<4, KSQ_status(u64 ticks)> arm{}; };  // in Decrementer
//   Decrementer::Methods::arm(timer, ticks);                                            // `timer` is any KSQ_dev_handle*
template <u32 position, typename Function>
struct DeviceMethod;
template <u32 position, typename Result, typename... Arguments>
struct DeviceMethod<position, Result(Arguments...)> {
  Result operator()(KSQ_dev_handle* device, Arguments... arguments) const {
    return _ksq_dev_call<Result>(device, position, arguments...);
  }
};

inline KSQ_status _ksq_dev_control(KSQ_dev_handle* device, u32 selector, u64 argument = 0,
                                   void* result = nullptr) {
  return _ksq_dev_call(device, 0, selector, argument, result);
}

enum KSQ_transfer_direction : u32 { KSQ_XFER_DEV_TO_MEM = 1, KSQ_XFER_MEM_TO_DEV = 2 };
inline KSQ_status KSQ_dev_transfer(KSQ_dev_handle* device, u32 direction, void* buffer, u64* size) {
  // `size` contains the number of requested bytes, and receives the number of transferred bytes.
  return _ksq_dev_call(device, 1, direction, buffer, size);
}
