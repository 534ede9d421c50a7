// A register window for a block of mailbox queues. Both sides access the same queues, each through its own window and
// with its own interrupt mask.
#pragma once
#include <span>
#include <vector>

#include "common/fields.h"
#include "soc/core/device.h"
#include "soc/message_queue.h"

namespace soc {

class Mailbox : public Device {
 public:
  union Control {
    u32 word = 0;
    Bit32<0> enabled;
    Bit32<16> full;
    Bit32<17> empty;
    Bit32<18> overflow;
    Bit32<19> underflow;
  };

  explicit Mailbox(std::vector<MessageQueue*> queues);

  std::function<void()> on_mask_change;
  // Return whether the interrupt for the reader or the writer of a queue is pending and not masked.
  bool has_reader_interrupt(unsigned queue) const;
  bool is_writer_interrupt_pending(unsigned queue) const;

  void power_off() override;  // the queues belong to the host as well, so they keep their messages

  u64 read(u64 offset, int width) override;
  void write(u64 offset, int width, u64 value) override;

 private:
  Control control(unsigned queue) const;

  std::vector<MessageQueue*> queues_;
  std::vector<bool> enabled_;
  u32 mask_ = ~0u;
};

}  // namespace soc
