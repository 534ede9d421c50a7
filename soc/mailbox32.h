// The block of a lesser processor of the chip, with its two small mailboxes. Whoever plays that processor reads the
// inbox and writes the outbox.
#pragma once
#include <deque>
#include <functional>

#include "soc/core/device.h"
#include "soc/surroundings.h"

namespace soc {

class Mailbox32 : public Device {
 public:
  Mailbox32(Surroundings& chip, u32 line) : chip_(chip), line_(line) {}

  std::function<void()> on_run;    // it is to start
  std::function<void()> on_words;  // in its inbox

  std::deque<u32> inbox;
  void send(u32 word);  // while the outbox is full, words wait
  void lose_power();

  u64 read(u64 offset, int width) override;
  void write(u64 offset, int width, u64 value) override;

 private:
  void update_line();

  Surroundings& chip_;
  const u32 line_;
  std::deque<u32> outbox_;
  u32 enabled_ = 0;
};

}  // namespace soc
