// The status codes of the display's operations, and the numbers that the host receives for them.
#pragma once
#include <algorithm>
#include <iterator>

#include "common/types.h"

enum [[nodiscard]] GXVStatus : u32{
    GXV_OK = 0,
    GXV_INVALID = 0x8000'0001,
    GXV_MISALIGNED = 0x8000'0002,
    GXV_NO_RESOURCES = 0x8000'0005,
    GXV_BUSY = 0x8000'0006,
    GXV_NOT_READY = 0x8000'0007,
    GXV_ERROR = 0x8000'000A,
    GXV_UNSUPPORTED = 0x8000'000B,
    GXV_NOT_FOUND = 0x8000'000C,
    GXV_TIMED_OUT = 0x8000'000F,
    GXV_OUT_OF_RANGE = 0x8000'0015,
    GXV_TOO_LATE = 0x8000'0100,
    GXV_NO_MEMORY = 0x8000'0101,
    GXV_NO_POWER = 0x8000'0102,
    GXV_ABORTED = 0x8000'0103,
    GXV_REFUSED = 0x8000'0104,
};

// The status codes that the host can distinguish: it receives 1 for the first one, 2 for the next one, and so on. For
// success and all other codes it receives 0.
constexpr u32 kHostStatusCodes[] = {
    GXV_ERROR,     GXV_UNSUPPORTED, 0x8001'0001,    GXV_INVALID,      GXV_BUSY,     GXV_REFUSED,
    GXV_NO_MEMORY, GXV_NOT_READY,   GXV_TOO_LATE,   GXV_NO_RESOURCES, GXV_NO_POWER, GXV_TIMED_OUT,
    GXV_ABORTED,   GXV_NOT_FOUND,   GXV_MISALIGNED, 0x8000'0105,      0x8000'0106,  GXV_OUT_OF_RANGE};

constexpr u32 gxv_status_to_host_error(GXVStatus status) {
  const auto* const found = std::find(std::begin(kHostStatusCodes), std::end(kHostStatusCodes), u32{status});
  return found == std::end(kHostStatusCodes) ? 0 : static_cast<u32>(found - kHostStatusCodes) + 1;
}

constexpr GXVStatus host_error_to_gxv_status(u32 code) {
  return code && code <= std::size(kHostStatusCodes) ? GXVStatus{kHostStatusCodes[code - 1]} : GXV_OK;
}

// The result of a host call whose operation returns a status.
struct CallStatus {
  u32 code = 0;

  CallStatus() = default;
  constexpr CallStatus(GXVStatus status) : code(gxv_status_to_host_error(status)) {}
  bool operator==(const CallStatus&) const = default;
};
