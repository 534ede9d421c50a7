#include "sense/variants/first_generation/orvane_aux/read_back.h"

#include <algorithm>
#include <utility>

#include "sense/variants/first_generation/orvane_aux/orvane_aux.h"

namespace {
u16 words[kAuxReadBack];
u32 used;

u32 append(u32 count, auto read) {
  if (count > kAuxReadBack - used || read(words + used)) return 1;
  used += count;
  return 0;
}
}  // namespace

u32 orvane_aux_reg_read_append(u32 port, u32 count) {
  return append(count, [=](u16* to) { return orvane_aux_port_read(to, port, count); });
}
u32 orvane_aux_block_read_append(u32 page, u32 address, u32 count) {
  return append(count, [=](u16* to) { return orvane_aux_reg_read(page, to, address, count); });
}

void orvane_aux_reg_read_take(u16* out, u32* count) {
  *count = std::exchange(used, 0);
  std::copy_n(words, *count, out);
}
