// A ring in the host's memory, into which packets go by DMA once the host has said where it is. It begins with two
// indices, the firmware's and the host's; the bytes lie behind them.
#pragma once
#include <span>

#include "common/types.h"

void gp_dma_channel_setup();  // once, before anything is sent
struct HostRingPlace {
  u64 base;
  u32 size;       // with the indices
  u32 threshold;  // so much in it is worth a notice
};
void tl_scm_remote_configure(u64 base, u32 size);
HostRingPlace tl_scm_remote_place();

extern bool _comm_dock_ch_override;  // the FIFO is used nevertheless

// These are for the thread that sends.
// Does what the host has said last; until then everything stays as it is. True: packets go elsewhere now.
bool tl_scm_remote_choose();
bool tl_scm_remote_is_used();
u32 tl_scm_remote_write(std::span<const u8> bytes);  // how many there was room for
bool tl_scm_remote_finish();  // shows the host what was written; true: it deserves a notice
struct HostRingIndices {
  u32 write, read;  // ours, and the host's as we know it
};
HostRingIndices tl_scm_remote_indices();
u32 tl_scm_remote_used();
u32 tl_scm_remote_free();
bool tl_scm_remote_wait_space(u32 bytes);  // looks once where the host reads
void tl_scm_dma_done();
