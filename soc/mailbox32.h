// The registers of one of the chip's smaller processors, with two small mailboxes. The model of that processor reads
// the inbox and writes the outbox.
#pragma once
#include <deque>
#include <functional>

#include "soc/chip_interface.h"
#include "soc/core/device.h"

namespace soc {

class Mailbox32 : public Device {
 public:
  Mailbox32(ChipInterface& chip, u32 line) : chip_(chip), line_(line) {}

  std::function<void()> on_run;            // called when the firmware starts the processor
  std::function<void()> on_word_received;  // called when the inbox has received a word

  std::deque<u32> inbox;
  void send(u32 word);  // words that don't fit into the outbox wait
  void power_off() override;

  u64 read(u64 offset, int width) override;
  void write(u64 offset, int width, u64 value) override;

 private:
  void update_interrupt_line();

  ChipInterface& chip_;
  const u32 line_;
  std::deque<u32> outbox_;
  u32 enabled_ = 0;
};

}  // namespace soc
