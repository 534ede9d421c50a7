// A ring in the host's memory, which replaces the dock's FIFO for packets to the host. The host announces it with the
// request 0x91 to kComm: u16 0, u64 address, u32 size. The reply to this request usually arrives in the ring already.
//
// The ring begins with two u32 indices: the firmware's, which writes, and the host's, which reads. They are offsets in
// the data that follows them, and must be 0 when the host announces the ring. The size includes them.
//
// Packets can be larger than the ring. If the host has read only a part of a packet when the packets' destination
// changes, the new destination receives the complete packet again, and the host must discard that part.
//
// While the ring is full, the firmware checks after one millisecond whether the host has read it, and then more and
// more rarely, at least every 32 milliseconds. So a ring for 100 bytes transports at most 100 kilobytes a second. If
// the devices report more than that, some reports get lost, and replies wait for up to 14 KB of urgent reports.
//
// The host may replace a full ring without reading it. But while more than 2 KB of replies wait for space in the ring,
// the firmware may read no further requests, so the host has to read the ring first.
//
// The firmware still notifies the host through the FIFO, with kDockNotification. In the second generation, it also
// sends the packets through the FIFO while its link to the always-on processor is closed, since it cannot write to the
// ring then.
#pragma once
#include <span>

#include "common/types.h"

void gp_dma_channel_setup();  // called once before the first packet
struct HostRingLocation {
  u64 base;
  u32 size;       // size including the indices
  u32 threshold;  // number of bytes after which the host is notified
};
void tl_scm_host_ring_configure(u64 base, u32 size);
HostRingLocation tl_scm_host_ring_location();

extern bool _comm_dock_ch_override;  // sends through the dock's FIFO even if the host provides a ring

// The following functions are for the sending thread. tl_scm_select_packet_destination() selects the destination of the
// next packets: the host's ring if it can be used, otherwise the dock's FIFO. Returns whether it has changed.
bool tl_scm_select_packet_destination();
bool tl_scm_host_ring_is_used();
bool tl_scm_host_ring_is_replaced();  // whether the host has announced another ring since the last choice
u32 tl_scm_host_ring_write(std::span<const u8> bytes);  // returns the number of bytes written
// Must be called after each tl_scm_host_ring_write(). Allows the host to read the written bytes, except the last
// `incomplete` ones: they belong to a packet that is repeated if the destination changes before it is complete.
void tl_scm_host_ring_publish_bytes(u32 incomplete);
bool tl_scm_host_ring_publish_index();  // updates the index for the host; returns whether the host must be notified
struct HostRingIndices {
  u32 write, read;  // the firmware's index, and the latest known index of the host
};
HostRingIndices tl_scm_host_ring_indices();
u32 tl_scm_remote_used();
u32 tl_scm_remote_free();
// Returns whether there is enough room. If not, fetches the host's latest index once and checks again.
bool tl_scm_remote_wait_space(u32 bytes);
void tl_scm_dma_done();
void tl_scm_dma_lost_power();  // copies that the loss has interrupted begin again
