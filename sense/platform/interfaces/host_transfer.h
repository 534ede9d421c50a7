// Transfers data that does not fit into a request: the request contains the data's address, and the firmware copies the
// data from the host's memory. A header before the data identifies the device that receives it.
#pragma once
#include "common/io_status.h"
#include "common/types.h"

struct [[gnu::packed]] HostTransfer {
  static constexpr u8 kKindWithoutNotification = 3;
  u8 kind;
  u8 padding[2];
  u64 address;
  u32 length;  // length including the header
};

IoStatus transfer_from_host(const HostTransfer& transfer);
void gp_dma_ch1_done();

// Copies data from the host's memory for a device, and waits for the end.
bool read_host_memory(u64 address, void* to, u32 length);
