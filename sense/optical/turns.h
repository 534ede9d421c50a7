// Requests of the host to the optical devices change modes, algorithms and their settings, which the front end's thread
// uses for each frame. The host's thread has a higher priority and could interrupt it at any point. Therefore they take
// turns: a request waits until the current frame is processed.
#pragma once
#include "kernel/scheduler/lock.h"
#include "sense/platform/interfaces/hid_requests.h"

inline constinit _ksq_lock optical_turn;

// Answers a request like answer_hid_request(), but waits until the current frame is processed. It answers all requests
// to a device whose own table is empty:
//
//   constexpr hid_device kDevice{.requests = {.rows = {}, .otherwise = answer_between_frames<kRequests>}, ...};
template <const HidRequests& requests>
u32 answer_between_frames(std::span<u8> message, u32 length) {
  const LockGuard turn(optical_turn);
  return answer_hid_request(requests, message, length);
}
