#include "gpu/buffers/buffer_manager.h"

#include "gpu/buffers/parameter_buffer.h"
#include "gpu/buffers/registers.h"
#include "kernel/memory/order.h"

namespace {
// Time limits for BufferSlotHoldRequest and BufferSlotLoadRequest, in microseconds.
constexpr u64 kBufferSlotHoldTimeout = 30, kBufferLoadTimeout = 28;

u32 request(u32 slot, bool is_on) {
  BufferRequest request;
  request.slot = slot;
  request.is_on = is_on;
  return request.word;
}

// The page list is a ring. Its pages between the last returned one and the last taken one are in use.
u32 pages_in_use(u32 pages, u32 next_taken, const BufferReturnIndex& returned) {
  if (returned.is_used_up) return pages;
  const u32 used = next_taken - returned.next + pages;
  return pages ? used % pages : used;
}
}  // namespace

void hold_buffer_slot(u32 slot) {
  write(kpqGpu, BufferSlotHoldRequest{request(slot, true)});
  wait_for_handshake([] { return read<BufferSlotHoldStatus>(kpqGpu).word & 1; }, kBufferSlotHoldTimeout);
}

void release_slot_hold(u32 slot) { write(kpqGpu, BufferSlotHoldRequest{request(slot, false)}); }

void load_buffer_slot(u32 slot) {
  write(kpqGpu, BufferSlotLoadRequest{request(slot, true)});
  wait_for_handshake([] { return !(read<BufferSlotLoadRequest>(kpqGpu).word & 1); }, kBufferLoadTimeout);
}

void write_buffer_state(const GpuParameterBuffer& buffer, u32 slot) {
  const Registers states = gpu_register_window(kBufferManagerWindow);
  const u64 place = u64{slot} * kBufferStateSize;
  write(states, BufferList{static_cast<u32>(buffer.page_list >> 4)}, place);
  modify<BufferListSize>(
      states,
      [&](BufferListSize& size) {
        size.pages = buffer.pages;
        size.list_high = static_cast<u32>(buffer.page_list >> 36);
      },
      place);
  modify<BufferTakeIndex>(
      states, [&](BufferTakeIndex& taken) { taken.next = buffer.next_taken; }, place);
  modify<BufferReturnIndex>(
      states,
      [&](BufferReturnIndex& returned) {
        returned.next = buffer.next_returned;
        returned.is_used_up = buffer.is_used_up;
      },
      place);
  memory_barrier();
}

void kpqBufferStateSync(GpuParameterBuffer& buffer) {
  const u32 slot = slot_of(buffer);
  write(kpqGpu, BufferSlotStoreRequest{request(slot, true)});
  wait_for_handshake([] { return !(read<BufferSlotStoreRequest>(kpqGpu).word & 1); }, kBufferLoadTimeout);
  const Registers states = gpu_register_window(kBufferManagerWindow);
  const u64 place = u64{slot} * kBufferStateSize;
  const auto returned = read<BufferReturnIndex>(states, place);
  const u32 taken = read<BufferTakeIndex>(states, place).next;
  buffer.next_taken = taken;
  buffer.next_returned = returned.next;
  buffer.is_used_up = returned.is_used_up;
  buffer.pages_in_use = pages_in_use(buffer.pages, taken, returned);
}

void save_buffer_slot_state(GpuParameterBuffer& buffer) {
  const u32 slot = slot_of(buffer);
  hold_buffer_slot(slot);
  release_slot_hold(slot);
  kpqBufferStateSync(buffer);
  release_slot_hold(slot);
}
