// The endpoints that the always-on processor serves.
#include "sense/platform/links/mbox_ll.h"
#include "sense/platform/startup.h"

namespace {
bool start() {
  static constexpr u32 kEndpoints[] = {32, 33, 34};  // motion, power of shared blocks, detents
  return mbox_ll_init(
      {.thread_name = "mbox_incoming_hid", .priority = 20, .stack_size = 2048, .endpoints = kEndpoints});
}
}  // namespace

START(always_on_link, start);
