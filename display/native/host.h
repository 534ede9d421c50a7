// Simulates the host's display driver in unit tests. The driver counts as not started until a test defines an answer.
//
//   NativeHost host;
//   host.answer(driver_calls::has_default_framebuffer, [] { return true; });
#pragma once
#include <functional>
#include <map>

#include "display/link/link.h"

class NativeHost {
 public:
  NativeHost();
  ~NativeHost();
  NativeHost(const NativeHost&) = delete;

  template <typename Declared, typename Operation>
  void answer(Declared call, Operation operation) {
    answers_[call.selector] = [=](std::span<const u8> input, std::span<u8> output) {
      return call.serve(input, output, operation);
    };
  }
  LinkResult serve_call(u32 selector, std::span<const u8> input,
                        std::span<u8> output);  // throws if the test has defined no answer
  bool has_active_call() const { return calls_ != 0; }

 private:
  u32 calls_ = 0;  // number of calls that are being answered
  std::map<u32, std::function<bool(std::span<const u8>, std::span<u8>)>> answers_;
};
