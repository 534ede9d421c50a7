// Parameter buffers keep the data of vertex work until pixel work has read it. The firmware knows them by their number,
// which is also their slot on the GPU's buffer manager while they have one. Called with kpqWorkStateLock.
#pragma once
#include "gpu/protocol/memory.h"

constexpr u32 kParameterBuffers = 127;

GpuParameterBuffer* parameter_buffer(u32 id);            // null: none that work has come with
void take_parameter_buffer(GpuParameterBuffer& buffer);  // before work uses it

// The buffer of a vertex or pixel instance, which is the selected one.
void bind_buffer(GpuDataMaster side, u32 instance, u32 id);
void forget_buffer(GpuDataMaster side, u32 instance);
GpuParameterBuffer* buffer_of(GpuDataMaster side, u32 instance);

void release_slot(GpuParameterBuffer& buffer);               // until work comes with it again
void KPQParameterBufferCleanup(GpuParameterBuffer* buffer);  // nobody will use it; null: nor any other
void lose_buffers();        // the GPU has been restarted: those in use are laid out anew when they are empty
void forget_all_buffers();  // the host has given up all work, and may use their memory for something else
void kpqBufferStateSync(GpuParameterBuffer& buffer);  // what the manager knows of it

// The pages of its list, as work with this translation context addresses them: laid out anew from a block of the host's
// on, or those that the host has added since. The number of new pages.
void kpqParameterBufferRebuild(GpuParameterBuffer& buffer, u32 first_block, u32 context);
u32 kpqParameterBufferGrow(GpuParameterBuffer& buffer, u32 context);
