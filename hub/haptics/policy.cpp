#include "hub/haptics/policy.h"

#include "hub/framework/log.h"
#include "hub/haptics/amplifier.h"

IoStatus HapticsPolicy::enqueue(const HapticsPlayRequest& request, bool is_playing) {
  const HapticsPlayRequest* const played = is_playing ? peek() : nullptr;
  switch (request.client) {
    case kHapticsDetent:
      if (peek()) return IoStatus::busy;
      break;
    case kHapticsHost:
      if (played && played->client == kHapticsHost) return IoStatus::busy;
      while (!played && peek()) pop();
      break;
    default: return IoStatus::bad_argument;
  }
  if (!queue_.add(request)) return IoStatus::no_space;
  for (u32 i = 0; i < request.amplifier_count; ++i) ++request.amplifiers[i]->pending;
  return IoStatus::ok;
}

HapticsPlayRequest HapticsPolicy::pop() {
  const HapticsPlayRequest request = queue_.pop_oldest();
  for (u32 i = 0; i < request.amplifier_count; ++i)
    if (request.amplifiers[i]->pending-- == 0) HMX_assert_fail(i);
  return request;
}
