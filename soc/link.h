// The hardware between this coprocessor's mailboxes and those of another processor, the peer: the queue to the peer,
// the window through which the firmware fills it, and the doorbell that the firmware rings when its own queue has room
// again.
#pragma once
#include "soc/interrupt_controller.h"
#include "soc/mailbox.h"
#include "soc/mailbox_peer.h"
#include "soc/storage.h"

namespace soc {

class MailboxLink {
 public:
  // `incoming` is this link's queue in the coprocessor's own mailbox block. When the link's other queue, `outgoing_`,
  // was full and has room again, the interrupt line `not_full_line` is raised.
  MailboxLink(MessageQueue& incoming, std::size_t depth, InterruptController& interrupts, u32 not_full_line);

 private:
  MessageQueue outgoing_;
  bool was_full_ = false;

 public:
  MailboxPeer peer;
  Mailbox window;
  RegisterStorage doorbell;
};

}  // namespace soc
