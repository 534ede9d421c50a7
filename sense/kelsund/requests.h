// What the host asks the kelsund device, whichever chip measures. Each generation has rows of its own in front of these.
#pragma once
#include "sense/platform/interfaces/hid_requests.h"

extern const HidRequests kKelsundRequests;  // then those of all devices

// Requests that a generation does not serve, but whose form it checks.
template <u32 length, u32 largest = 0xFF>
IoStatus refuse(std::span<const u8> data) {
  return data.size() == length && data[0] <= largest ? IoStatus::unsupported : IoStatus::bad_argument;
}

struct KelsundBoard {
  u32 device_name, board_revision, third_value;
};
extern KelsundBoard kelsund_board;  // the generation's, until the host knows better
