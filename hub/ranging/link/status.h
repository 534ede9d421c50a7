// The radio's registers that show the progress of its start.
#pragma once
#include "common/fields.h"

enum RadioRegister : u16 { kStatusRegister = 0, kBootRegister = 1 };

union RadioStatusWord {
  u32 word = 0;
  Field32<0, 1> stage;  // 1: waits for firmware, 2: runs firmware
  Bit32<2> checked;     // this bit and the following ones say what the radio waits for or has completed
  Bit32<3> wants_data;
  Bit32<4> has_received;
  Bit32<5> is_proven;
  Bit32<6> has_nonce;
  Bit32<7> application_checked;
  Bit32<8> application_wants_data;
  Bit32<9> application_works;

  bool reports_reset() const { return (word & 0x7F) == 5; }
};

enum class RadioBootCommandCode : u32 {
  begin = 1,
  first_firmware_segment,
  second_firmware_segment,
  start,
  third_firmware_segment
};
union RadioBootCommand {
  u32 word = 0;
  Field32<0, 7> command;
  Field32<8, 31> parameter;
};
