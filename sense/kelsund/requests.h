// Requests of the host to the kelsund device that do not depend on the chip. Each generation adds its own requests
// before these.
#pragma once
#include "sense/platform/interfaces/hid_requests.h"

extern const HidRequests kKelsundRequests;  // linked to the requests that all devices support

// Refuses a request that the generation does not support, but still checks its format.
template <u32 length, u32 largest = 0xFF>
IoStatus refuse_unsupported(std::span<const u8> data) {
  return data.size() == length && data[0] <= largest ? IoStatus::unsupported : IoStatus::bad_argument;
}

struct KelsundBoardInfo {
  u32 device_name, board_revision, third_value;
};
extern KelsundBoardInfo kelsund_board;  // defined by the generation; the host may replace it
