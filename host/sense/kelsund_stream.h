// The second sensing coprocessor of the second generation, as far as it serves the kelsund chip: forwards lists of
// commands and fetches frames.
#pragma once
#include <vector>

#include "host/sense/second_coprocessor.h"
#include "soc/sense/kelsund.h"

namespace host {

class KelsundStream {
 public:
  KelsundStream(SecondCoprocessor& coprocessor, soc::ChipInterface& chip, soc::Kelsund& kelsund);

  u32 switched_on = 0;  // number of times that streaming was started

 private:
  void handle_message(u8 opcode, SecondCoprocessor::Payload payload);
  std::vector<u16> exchange(std::span<const u16> commands);
  void read_frame();

  SecondCoprocessor& coprocessor_;
  soc::ChipInterface& chip_;
  soc::Kelsund& kelsund_;
  soc::Alarm fetches_;
  std::vector<u16> frame_commands_;
  bool streams_ = false, has_frame_ = false;
};

}  // namespace host
