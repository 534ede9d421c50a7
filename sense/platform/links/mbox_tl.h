// The transport layer of the link to the always-on processor, with interfaces for data and commands.
#pragma once
#include <span>

#include "common/link/packet.h"
#include "common/saturating.h"
#include "sense/platform/links/mbox_ll.h"

enum MboxInterface : u32 { kMotionInterface = 0x481, kDetentInterface = 0x482, kCommInterface = 0x483 };

struct mbox_tl_client {
  u32 largest;                             // maximum message size
  void (*receive)(const Packet& message);  // called on the link's thread, like the following functions
  void (*on_closed)() = nullptr;  // the link restarts; the other processor has lost the client's settings
  // Called whenever the link has opened; must send all settings again. For clients with this function, the link does
  // not repeat a message that was interrupted by a restart of the other side.
  void (*on_opened)() = nullptr;
};
u32 mbox_tl_iface_attach(u32 interface, const mbox_tl_client& client);  // returns 2 if that is not possible
// Returns 2 for an unknown interface or an empty payload, otherwise the result of mbox_ll_send().
u32 mbox_tl_send_hst_cmd(u32 interface, u16 command, std::span<const std::byte> payload);
u32 mbox_tl_iface_endpoint(u32 interface);

extern u8 mbox_tl_is_strict;  // stops the image if a message cannot be sent

// Statistics in the format for the host.
struct mbox_tl_stats {
  u32 interface;
  SaturatingCounter unused[2], commands, failed_commands, delivered, undelivered, received, gaps, answer_gaps,
      data_gaps, wrong_versions, wrong_kinds, short_ones, wrong_classes, unsupported, failed_answers;
};
static_assert(sizeof(mbox_tl_stats) == 68);
extern mbox_tl_stats _mbox_tl_log[3];
void mbox_tl_stats_reset();
