#include "sense/variants/first_generation/orvane_aux/read_back.h"

#include <algorithm>

#include "sense/front_ends/direct_requests.h"
#include "sense/variants/first_generation/orvane_aux/orvane_aux.h"

static ReadBack read_back;

u32 orvane_aux_reg_read_append(u32 port, u32 count) {
  return read_back.append(count, [=](u16* to) { return orvane_aux_port_read(to, port, count); });
}
u32 orvane_aux_block_read_append(u32 page, u32 address, u32 count) {
  return read_back.append(count, [=](u16* to) { return orvane_aux_reg_read(page, to, address, count); });
}

void orvane_aux_reg_read_take(u16* out, u32* count) {
  const auto words = read_back.take();
  *count = static_cast<u32>(words.size());
  std::ranges::copy(words, out);
}
