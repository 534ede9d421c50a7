#include "soc/link.h"

namespace soc {

MailboxLink::MailboxLink(MessageQueue& incoming, std::size_t depth, InterruptController& interrupts,
                         u32 not_full_line)
    : outgoing_(depth), peer(incoming, outgoing_), window({&outgoing_}) {
  outgoing_.on_change = [this, &interrupts, not_full_line] {
    if (was_full_ && !outgoing_.is_full()) interrupts.raise(not_full_line);
    was_full_ = outgoing_.is_full();
  };
}

}  // namespace soc
