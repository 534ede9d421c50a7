// Service "smc": reads and writes keys of the system management controller for other services.
//
//   const SMCKeyRequest request{.completion = take_charge, .context = this, .key = 'BUIC', .length = 1};
//   ignore(HMX_smc_request(request));
#pragma once
#include <array>

#include "hub/framework/services/registry.h"

// Data of a command to the service "smc", which copies it.
struct SMCKeyRequest {
  static constexpr u32 kCommand = 32, kMaxSize = 32;

  // Called exactly once for each request, on the run loop of "smc". If the status is ok, `data` contains the value that
  // was read. The callback can be null.
  using Completion = void (*)(void* context, IoStatus status, const void* data, u64 length);

  Completion completion = nullptr;
  void* context = nullptr;
  u32 key;
  u32 is_write = 0;
  std::array<std::byte, kMaxSize> data = {};  // the value to write
  u64 length;
};
static_assert(sizeof(SMCKeyRequest) == 64);

// Sends a request to the service "smc". Can be called from any thread. Returns `not_found` if the image has no such
// service.
inline IoStatus HMX_smc_request(const SMCKeyRequest& request) {
  Writer no_answer({});
  return HMX_service_call(HMX_service_find_by_name("smc"), SMCKeyRequest::kCommand, bytes_of(request),
                          no_answer);
}
