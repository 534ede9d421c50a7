// Data that are too long for a request: a device fetches them from the host's memory, where a header says for whom they
// are.
#pragma once
#include "common/io_status.h"
#include "common/types.h"

struct [[gnu::packed]] HostTransfer {
  static constexpr u8 kWithoutNotice = 3;
  u8 kind;
  u8 padding[2];
  u64 address;
  u32 length;  // with the header
};

IoStatus transfer_from_host(const HostTransfer& transfer);
void gp_dma_ch1_done();

// For the devices: copies from the host's memory while the calling thread waits.
bool read_host_memory(u64 address, void* to, u32 length);
