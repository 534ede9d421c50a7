// Writes the state of a DMA endpoint into the crash dump.
#include <algorithm>

#include "dmashim/dma_endpoint.h"
#include "dmashim/dump.h"

namespace {
// Indexed by `state_`, so the order must match the values of EndpointState.
constexpr const char* kStateNames[] = {"kStateUninitialized", "kStateException", "kStateInactive",
                                       "kStateActive", "kStatePaused"};
using Word = unsigned long long;

template <typename T, u32 slots>
void print_ring(const char* title, const Ring<T, slots>& ring, u32 first = 0) {
  // Limiting `first` to the count keeps the unsigned subtraction from wrapping: an empty ring with
  // `first` 1 gives 0, and a ring of three gives 2, printed from index 1.
  const u32 count = ring.count() - std::min(first, ring.count());
  dump_printf("%s: %d\n", title, count);
  for (u32 i = 0; i < count; ++i) ring[first + i]->print();
}
void print_buffer(const char* title, const BufferRecord* buffer) {
  dump_printf("%s\n", title);
  if (buffer)
    buffer->print();
  else
    dump_printf("Empty\n");
}
}  // namespace

void PageRecord::print() const {
  dump_printf("\tStyle: %d\n", attribute);
  dump_printf("\tData VA: 0x%08llx\n", Word{address});
  dump_printf("\tData PA: 0x%016llx\n", Word{physical});
  dump_printf("\tLength: 0x%08x\n", length);
  dump_printf("\tCompTime: 0x%016llx\n", Word{completed_at});
  dump_printf("\tOwner: 0x%08llx\n", reinterpret_cast<Word>(owner));
}

void BufferRecord::print() const {
  // The page entries directly follow their descriptor, so stepping back by its size gives the
  // descriptor's address.
  dump_printf("\tSegmentLoc: 0x%08llx\n", reinterpret_cast<Word>(pages) - sizeof(BufferDescriptor));
  dump_printf("\tCompleted: 0x%08x\n", completed);
  dump_printf("\tLength: 0x%08x\n", length);
  // Shows 0xffffffffffffffff as long as no completion time has been recorded since restart().
  dump_printf("\tCompTime: 0x%016llx\n", Word{times.completed});
  dump_printf("\tTag: %d\n", tag);
}

void DmaEndpoint::dump() {
  dump_printf("Endpoint State %s\n", kStateNames[state_]);
  print_ring("Pending Buffers", pending_);
  print_buffer("Segmenting Buffer", segmenting_);
  // The oldest buffer of this ring is skipped here because it is printed next as the retiring one.
  print_ring("Segmenting Buffers", segmented_, 1);
  print_buffer("Retiring Buffer", segmented_.first());
  print_ring("Completed Buffers", completed_);
  print_ring("Completed Pages", completed_pages_);
}
