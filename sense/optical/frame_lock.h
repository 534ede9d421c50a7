// The host's requests to the optical devices change modes, algorithms and settings, which the front end's thread uses
// for each frame. The thread that answers requests has a higher priority and could preempt the front end's thread at
// any point. Therefore, each request waits until the current frame is processed.
#pragma once
#include "kernel/scheduler/lock.h"
#include "sense/platform/interfaces/hid_requests.h"

inline constinit _ksq_lock optical_frame_lock;

// Answers a request like answer_hid_request(), but waits until the current frame is processed. It answers all requests
// to a device whose own table is empty:
//
//   constexpr hid_device kDevice{.requests = {.rows = {}, .otherwise = answer_request_with_lock<kRequests>}, ...};
template <const HidRequests& requests>
u32 answer_request_with_lock(std::span<u8> message, u32 length) {
  const LockGuard guard(optical_frame_lock);
  return answer_hid_request(requests, message, length);
}
