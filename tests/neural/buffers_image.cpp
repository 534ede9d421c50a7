// image: neuralfw/devices.cpp neuralfw/endpoints.cpp neuralfw/memory.cpp APPLICATION neural/framework
// image: KERNEL release PAGE_SIZE 16384 TTBR_SELECT 1 ADDRESS_SPACE_LOG2 34 PAGE_TABLES 64 INIT_STACK 8192 HEAP 1048576
// Uses the buffers that the host lends: writes each buffer's tag into it.
#include "neural/framework/buffers/synchronous_manager.h"
#include "neural/framework/platform/platform_environment.h"
#include "tests/neural/buffers.h"

namespace {
CBufferPoolDynamicManagerSynch* manager;

struct CountedBuffer : CBuffer {
  int users = 1;
  void reserve(bool, int count) override { users += count; }
  void release(bool, int) override {
    if (--users) return;
    users = 1;
    manager->Return(*this);
  }
};

void use_separate_buffer(void*, CBuffer& buffer) {
  static CBuffer* kept;
  if (buffer.tag == kKeptTag) {
    kept = &buffer;
    buffer.Reserve(false, 1);
  }
  if (buffer.tag == kTwoGroupsTag) {
    CBuffer* const both[] = {kept, &buffer};
    manager->GiveAccessToHost(kPin, both, {});
    manager->GiveAccessToHost(kPin + 1, std::span(both).subspan(1), {});
  }
  if (buffer.tag == kReleasesKeptTag) kept->Unreserve(false);
}

void use_in_overlapping_groups(CBuffer& first, CBuffer& second) {
  CBuffer* const buffers[] = {&first, &second};
  const std::span both(buffers);
  manager->GiveAccessToHost(kPin, both.first(1), {});
  manager->GiveAccessToHost(kPin + 1, both.last(1), {});
  manager->GiveAccessToHost(kPin, both, {});
  first.release(false, 0);
  manager->GiveAccessToHost(kPin + 1, both.last(1), {});
  second.release(false, 0);
}

void use(CBufferPool& pool) {
  CBuffer* exchanged[kExchanged];
  u32 count = 0;
  for (;;) {
    CBuffer* const buffer = pool.Get(-1);
    *reinterpret_cast<u64*>(buffer->planes[0].address) = buffer->tag;
    buffer->planes[0].payload = sizeof buffer->tag;
    if (buffer->tag == kOverlappingGroupsTag) {
      use_in_overlapping_groups(*buffer, *pool.Get(-1));
      continue;
    }
    if (buffer->tag == kRecycledTag) manager->RecycleModeSet(kPool, CBufferPoolDynamicManager::kRecycle);
    if (buffer->tag == kDeliveredTag) manager->Async(std::span(&buffer, 1), kDeliveredTag);
    if (buffer->tag < kFirstExchangedTag) {
      buffer->release(false, 0);
      if (buffer->tag != kRecycledTag) continue;
      CBuffer* const again = pool.Get(0);
      return manager->Async(std::span(&again, 1), kRecycledTag);
    }
    exchanged[count++] = buffer;
    if (count < kExchanged) continue;
    constexpr u8 kPayload[] = {1, 2, 3};
    manager->GiveAccessToHost(kPin, std::span(exchanged, 1), kPayload);
    manager->GiveAccessToHost(kPin, exchanged, kPayload);  // already exchanged buffers are ignored
    for (CBuffer* const each : exchanged) {
      KSQ_scheduler_pause(kPause);
      each->release(false, 0);
    }
    count = 0;
  }
}
}  // namespace

int main() {
  static CPlatformEnvironment environment;
  CTaskPool::instance->Spawn(
      "user", 64, 1024,
      [] {
        static CBufferPoolDynamicManagerSynch buffers(
            "buffers", nullptr, 20, environment.channels[kBuffersToFirmwareChannel],
            environment.channels[kBuffersToHostChannel], environment.shared_memory, 4, false);
        static CountedBuffer objects[kBuffers];
        CBuffer* free[kBuffers];
        for (u32 i = 0; i < kBuffers; ++i) free[i] = &objects[i];
        static CBufferPoolDynamic pool("pool", nullptr, {.planes = 1, .capacities = {kCapacity}},
                                       {.is_synchronous = true}, free);
        static CountedBuffer separate_objects[2];
        CBuffer* const separate[] = {&separate_objects[0], &separate_objects[1]};
        static CBufferPoolDynamic separate_pool("separate", nullptr, {.planes = 1, .capacities = {kCapacity}},
                                                {.calls_back = true}, separate);
        separate_pool.add_buffer_arrival_callback(use_separate_buffer, nullptr);
        manager = &buffers;
        buffers.Register(kPool, pool);
        buffers.Register(kSeparatePool, separate_pool);
        use(pool);
        CTaskPool::instance->Terminate(nullptr);
      },
      nullptr, true);
  environment.Idle();
}
