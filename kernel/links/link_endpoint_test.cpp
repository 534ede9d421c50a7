// needs: kernel/host/endpoint.cpp hub/native/memory.cpp
#include "kernel/links/link_endpoint.h"

#include <gtest/gtest.h>

namespace {
int transient_windows;
bool was_always_cacheable = true;

// Reads the records that it has written itself.
struct Loop : LinkEndpoint {
  Loop() : LinkEndpoint({}, {}, KSQ_MC_TRANSIENT) {
    set_up_ring(kLinkRingToOwner, memory, true);
    set_up_ring(kLinkRingFromOwner, memory, false);
  }
  using LinkEndpoint::read_ring;
  void send_word(LinkWord) override {}
  void deliver(const RingRecord&) override {
    ++delivered;
    was_always_cacheable &= transient_windows > 0;
  }

  alignas(64) std::byte memory[1024];
  u32 delivered = 0;
};
}  // namespace

void _ksq_mc_transient_begin() { ++transient_windows; }
void _ksq_mc_transient_end() { --transient_windows; }
void KSQ_cache_clean(const void*, u64) { was_always_cacheable &= transient_windows > 0; }  // ends each write

// Outside the window, the memory of a sleeping host is device memory, so copying a record would cause a fault.
TEST(LinkEndpoint, AccessesTransientMemoryOnlyInItsWindow) {
  Loop link;
  const PayloadPart parts[] = {std::as_bytes(std::span("record"))};
  EXPECT_EQ(link.send(parts, 1), RingStatus::written);
  link.read_ring();
  EXPECT_EQ(link.delivered, 1u);
  EXPECT_TRUE(was_always_cacheable);
  EXPECT_EQ(transient_windows, 0);
}
