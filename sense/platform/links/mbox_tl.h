// The transport layer over the link to the always-on processor: interfaces, on which it sends data and answers commands.
#pragma once
#include <span>

#include "common/link/packet.h"
#include "common/saturating.h"
#include "sense/platform/links/mbox_ll.h"

enum MboxInterface : u32 { kMotionInterface = 0x481, kDetentInterface = 0x482, kCommInterface = 0x483 };

struct mbox_tl_client {
  u32 largest;                             // message
  void (*receive)(const Packet& message);  // on the link's thread, and so are the next ones
  void (*closed)() = nullptr;              // the other side has forgotten what it was told
  void (*opened)() = nullptr;              // who has this tells all again
};
u32 mbox_tl_iface_attach(u32 interface, const mbox_tl_client& client);  // 2: it cannot be
u32 mbox_tl_send_hst_cmd(u32 interface, u16 command,
                         std::span<const std::byte> payload);  // 2, or as mbox_ll_send()
u32 mbox_tl_iface_endpoint(u32 interface);

extern u8 mbox_tl_is_strict;  // a message that can't be sent stops the image

// As the host reads it.
struct mbox_tl_stats {
  u32 interface;
  Saturating unused[2], commands, failed_commands, delivered, undelivered, received, gaps, answer_gaps,
      data_gaps, wrong_versions, wrong_kinds, short_ones, wrong_classes, unsupported, failed_answers;
};
static_assert(sizeof(mbox_tl_stats) == 68);
extern mbox_tl_stats _mbox_tl_log[3];
void mbox_tl_stats_reset();
