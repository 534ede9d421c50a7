// Creates the method table of a device class:
//
//   KSQ_METHODS kTimebaseMethods[] = {method<&Timebase::control>, _ksq_dev_bad_method, ...};
#pragma once
#include <span>
#include <utility>

#include "kernel/devices/device.h"

#define KSQ_METHODS [[gnu::section("_ksq_mtab"), gnu::aligned(8)]] constinit const KSQ_dev_method

// Used for positions without an operation: stops the image.
u64 _ksq_dev_bad_method(KSQ_dev_handle* device, u64, u64, u64);

// Handles the selectors that a class's control operation does not handle itself. KSQ_DEV_GET_METHOD returns the entry
// of the method table at `position`; all other selectors are refused.
KSQ_status _ksq_dev_common_control(std::span<const KSQ_dev_method> run, u32 selector, u64 position,
                                   void* result);

template <typename Argument>
Argument argument_from(u64 word) {
  if constexpr (std::is_pointer_v<Argument>)
    return reinterpret_cast<Argument>(word);
  else
    return static_cast<Argument>(word);
}

template <auto operation, typename Class, typename Result, typename... Arguments>
constexpr KSQ_dev_method method_of(Result (Class::*)(Arguments...)) {
  return [](KSQ_dev_handle* device, u64 first, u64 second, u64 third) -> u64 {
    const u64 words[]{first, second, third};
    const auto run = [&]<std::size_t... i>(std::index_sequence<i...>) {
      return (static_cast<Class*>(device)->*operation)(argument_from<Arguments>(words[i])...);
    };
    constexpr auto positions = std::index_sequence_for<Arguments...>();
    if constexpr (std::is_void_v<Result>) {
      run(positions);
      return KSQ_ST_OK;
    } else {
      return static_cast<u64>(run(positions));
    }
  };
}
template <auto operation, typename Class, typename Result, typename... Arguments>
constexpr KSQ_dev_method method_of(Result (Class::*)(Arguments...) const) {
  return method_of<operation>(static_cast<Result (Class::*)(Arguments...)>(nullptr));
}

// Creates the table entry of a control operation that is a free function.
template <auto operation, typename Class>
constexpr KSQ_dev_method method_of(KSQ_status (*)(Class*, u32, u64, void*)) {
  return [](KSQ_dev_handle* device, u64 first, u64 second, u64 third) -> u64 {
    return operation(static_cast<Class*>(device), static_cast<u32>(first), second,
                     reinterpret_cast<void*>(third));
  };
}

template <auto operation>
constexpr KSQ_dev_method method = method_of<operation>(operation);
