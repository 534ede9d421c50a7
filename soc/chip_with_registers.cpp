#include "soc/chip_with_registers.h"

namespace soc {

bool ChipWithRegisters::acknowledge() {
  auto& [first, count] = lost_acknowledgements;
  const bool is_lost = first == 1 && count;
  if (is_lost ? !--count : first > 1) --first;
  return answers && !is_lost;
}

bool ChipWithRegisters::start(bool) {
  position_ = value_ = 0;
  return acknowledge();
}

bool ChipWithRegisters::write(u8 byte) {
  const u32 position = position_++;
  if (position < layout_.address_bytes) {
    if (position == 0) number_ = 0;
    number_ |= u32{byte} << byte_shift(position, layout_.address_bytes);
    return acknowledge();
  }
  const u32 part = (position - layout_.address_bytes) % layout_.value_bytes;
  value_ |= u32{byte} << byte_shift(part, layout_.value_bytes);
  if (part + 1 == layout_.value_bytes) write_next_register(value_);
  return acknowledge();
}

u8 ChipWithRegisters::read() {
  const u32 part = position_++ % layout_.value_bytes;
  if (part == 0) value_ = read_next_register();
  return static_cast<u8>(value_ >> byte_shift(part, layout_.value_bytes));
}

u32 ChipWithRegisters::exchange(u32 word, u32 bits) {
  if (!answers) return ~0u;
  const u32 read_flag = 1u << (bits - 1);
  if (position_++ == 0) {
    number_ = word & (read_flag - 1);
    is_reading_ = word & read_flag;
    return 0;
  }
  if (is_reading_) return read_next_register();
  write_next_register(word);
  return 0;
}

u32 ChipWithRegisters::read_next_register() {
  const u32 number = number_;
  number_ = next_register(number);
  return read_register(number);
}

void ChipWithRegisters::write_next_register(u32 value) {
  const u32 number = number_;
  number_ = next_register(number);
  value_ = 0;
  write_register(number, value);
}

}  // namespace soc
