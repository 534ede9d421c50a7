// Simulates the system management controller for the display image. It stores values under keys of four characters,
// which the image reads and writes over a link. It can be slow or not answer.
//
//   controller.keys['TDBP'] = {std::byte{20}};
//   controller.delay = soc::kMillisecond;
#pragma once
#include <map>

#include "host/mailbox.h"
#include "kit/system/smc_words.h"
#include "soc/alarm.h"
#include "soc/chip.h"
#include "soc/storage.h"

namespace host {

class SystemManagementController {
 public:
  enum Result : u8 { done = 0, unknown_key = 0x84, wrong_length = 0x87 };

  explicit SystemManagementController(soc::Chip& chip);

  std::map<u32, std::vector<std::byte>> keys;
  // Functions by key. When the image writes the key, the function is called and returns the answer. The value is not
  // stored in `keys`.
  std::map<u32, std::function<std::vector<std::byte>(std::span<const std::byte> input)>> actions;
  soc::Time delay = 20 * soc::kMicrosecond;
  std::vector<SmcWord> commands;    // all commands that the image has sent
  void hold_back_answers(bool on);  // while true, answers are held back

 private:
  void answer();
  SmcWord execute(SmcWord command);
  std::vector<std::byte> input(std::size_t size) const;
  SmcWord reply_with(std::span<const std::byte> value);

  soc::RegisterStorage memory_;
  Mailbox mailbox_;
  soc::Alarm next_answer_;
  std::deque<SmcWord> waiting_;
  bool holds_back_answers_ = false;
};

}  // namespace host
