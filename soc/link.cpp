#include "soc/link.h"

namespace soc {

Link::Link(MessageQueue& incoming, std::size_t depth, InterruptController& interrupts, u32 room_line)
    : outgoing_(depth), peer(incoming, outgoing_), window({&outgoing_}) {
  outgoing_.changed = [this, &interrupts, room_line] {
    if (was_full_ && !outgoing_.is_full()) interrupts.raise(room_line);
    was_full_ = outgoing_.is_full();
  };
}

}  // namespace soc
