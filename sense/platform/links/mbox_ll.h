// The link layer to the always-on processor, which owns the memory that both share and sets up a pair of rings in it for
// each mailbox endpoint. A thread of ours follows its words.
#pragma once
#include <span>

#include "common/types.h"

struct mbox_ll_config {
  const char* thread_name;
  u32 priority;
  u32 stack_size;
  std::span<const u32> endpoints;  // of route 0, which leads to the always-on processor
};

bool mbox_ll_init(const mbox_ll_config& config);  // false: the image cannot do without
void mbox_ll_client_ready();                      // once, when those who use the link are there

constexpr u32 kNoRouteIndex = 0xFFFF'FFFF;
u32 mbox_ll_route_index(u32 endpoint);  // its place in the endpoint table of route 0
