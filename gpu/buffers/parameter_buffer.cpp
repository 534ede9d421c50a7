#include "gpu/buffers/parameter_buffer.h"

#include "gpu/buffers/buffer_manager.h"
#include "gpu/buffers/registers.h"
#include "gpu/memory/init_data.h"
#include "gpu/reports/event_ring.h"
#include "gpu/threads/recovery_state.h"
#include "kernel/crash.h"

namespace {
GpuPointer<GpuParameterBuffer> kpqParameterBufferTable[kParameterBufferCount];

constexpr s32 kNoBuffer = GpuParameterBuffer::kNone;
s32 kpqBufferSlotBinding[] = {kNoBuffer, kNoBuffer, kNoBuffer, kNoBuffer,
                              kNoBuffer};  // the buffers of the vertex instances, then of the pixel instances

s32& slot_binding(GpuDataMaster side, u32 instance) {
  return kpqBufferSlotBinding[(side == kPixel ? kGpuInstanceCounts[kVertex] : 0) + instance];
}

void release_all_buffer_slots() {
  constexpr u32 kAll = 3;
  constexpr u64 kTimeout = 32;
  write(kpqGpu, BufferSlotStoreRequest{kAll});
  poll([] { return !(read<BufferSlotStoreRequest>(kpqGpu).word & 1); }, kTimeout);
}

void check_for_leaks(const GpuParameterBuffer& buffer) {
  if (buffer.needs_rebuild || !kpqConfiguration.finds_leaks ||
      kpqRecoveryState == GpuRecoveryRecord::kInProgress)
    return;
  if (buffer.next_taken != buffer.next_returned)
    KSQ_abort("%s: !!! Fatal Error: Parameter buffer pages leaked for PBID %d, rebuild [%d]!",
              "KPQParameterBufferCleanup", buffer.id, buffer.needs_rebuild);
}
}  // namespace

GpuParameterBuffer* parameter_buffer(u32 id) {
  return id < kParameterBufferCount ? host_record(kpqParameterBufferTable[id]) : nullptr;
}

void register_parameter_buffer(GpuParameterBuffer& buffer) {
  const u32 id = static_cast<u32>(buffer.id);
  if (id >= kParameterBufferCount) return;
  if (buffer.hardware_slot != buffer.id) write_buffer_state(buffer, id);
  buffer.hardware_slot = buffer.id;
  kpqParameterBufferTable[id] = {reinterpret_cast<u64>(&buffer)};
}

void bind_parameter_buffer(GpuDataMaster side, u32 instance, u32 id) {
  const GpuParameterBuffer* const buffer = parameter_buffer(id);
  const u32 slot = static_cast<u32>(buffer ? +buffer->hardware_slot : kNoBuffer);
  if (side == kVertex)
    write(kpqGpu, VertexBufferSlot{slot});
  else
    write(kpqGpu, PixelBufferSlot{slot});
  slot_binding(side, instance) = static_cast<s32>(id);
}

void unbind_parameter_buffer(GpuDataMaster side, u32 instance) { slot_binding(side, instance) = kNoBuffer; }

GpuParameterBuffer* buffer_of(GpuDataMaster side, u32 instance) {
  return parameter_buffer(static_cast<u32>(slot_binding(side, instance)));
}

void release_slot(GpuParameterBuffer& buffer) {
  if (buffer.hardware_slot == kNoBuffer) return;
  save_buffer_slot_state(buffer);
  buffer.hardware_slot = kNoBuffer;
}

void mark_buffers_lost() {
  for (u32 id = 0; id < kParameterBufferCount; ++id) {
    GpuParameterBuffer* const buffer = parameter_buffer(id);
    const u32* const issued = buffer ? host_record(buffer->issued) : nullptr;
    if (!issued || *issued == buffer->rendered) continue;
    buffer->needs_rebuild = 1;
    report(GpuEvent::kParameterBufferLost, id, static_cast<u32>(buffer->hardware_slot));
  }
}

void unregister_all_buffers() {
  for (GpuPointer<GpuParameterBuffer>& buffer : kpqParameterBufferTable) buffer = {};
  for (s32& bound : kpqBufferSlotBinding) bound = kNoBuffer;
}

void KPQParameterBufferCleanup(GpuParameterBuffer* buffer) {
  const s32 id = buffer ? +buffer->id : kNoBuffer;
  if (!buffer) release_all_buffer_slots();
  if (GpuParameterBuffer* const known = parameter_buffer(static_cast<u32>(id))) release_slot(*known);
  for (s32& bound : kpqBufferSlotBinding)
    if (id == kNoBuffer || bound == id) bound = kNoBuffer;
  if (static_cast<u32>(id) < kParameterBufferCount) kpqParameterBufferTable[id] = {};
  if (buffer) check_for_leaks(*buffer);
}
