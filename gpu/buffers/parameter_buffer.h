// Parameter buffers keep the results of vertex work until pixel work has read them. The firmware identifies a buffer by
// its number, which is also its slot on the GPU's buffer manager. Callers must hold kpqWorkStateLock.
#pragma once
#include "gpu/protocol/memory.h"

constexpr u32 kParameterBufferCount = 127;

GpuParameterBuffer* parameter_buffer(u32 id);                // null if no work has used this buffer yet
void register_parameter_buffer(GpuParameterBuffer& buffer);  // registers the buffer; call before work uses it

// Makes a vertex or pixel instance use the buffer `id`. The caller must have selected this instance in the GPU's
// registers.
void bind_parameter_buffer(GpuDataMaster side, u32 instance, u32 id);
void unbind_parameter_buffer(GpuDataMaster side, u32 instance);
GpuParameterBuffer* buffer_of(GpuDataMaster side, u32 instance);

void release_slot(GpuParameterBuffer& buffer);  // releases the buffer's slot until work uses the buffer again
// Unregisters a buffer that is no longer used. With null, releases the slots of all buffers but unregisters none.
void KPQParameterBufferCleanup(GpuParameterBuffer* buffer);
// Call after a GPU restart: marks all buffers that contain unrendered data, so that they are rebuilt once they are
// empty.
void mark_buffers_lost();
void unregister_all_buffers();  // call when the host has discarded all work and may reuse the buffers' memory
void kpqBufferStateSync(GpuParameterBuffer& buffer);  // reads the buffer's state from the buffer manager

// Change the buffer's list of pages, which is mapped in the translation context `context`: kpqParameterBufferRebuild
// fills the list again, starting with the host's block `first_block`; kpqParameterBufferGrow appends the blocks that
// the host has added since, and returns the number of new pages.
void kpqParameterBufferRebuild(GpuParameterBuffer& buffer, u32 first_block, u32 context);
u32 kpqParameterBufferGrow(GpuParameterBuffer& buffer, u32 context);
