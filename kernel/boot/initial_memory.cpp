#include <algorithm>
#include <cstring>

#include "kernel/boot/hooks.h"
#include "kernel/boot/link.h"
#include "kernel/boot/patches.h"

namespace {
void clear(u64 start, u64 end) {
  if (start < end) std::memset(reinterpret_cast<void*>(start), 0, end - start);
}
}  // namespace

// The loader may name another range. What is in use by now stays: the start-up stack and the translation tables.
[[gnu::weak]] u32 KSQ_platform_clear_zerofill() {
  u64 start = __ksq_patch__zerofill_start.read();
  u64 end = start + __ksq_patch__zerofill_length.read();
  if (!start) {
    start = link_value(__ksq_zerofill_start);
    end = link_value(__ksq_zerofill_end);
  }
  clear(start, std::min(end, link_value(__ksq_in_use_start)));
  clear(std::max(start, link_value(__ksq_in_use_end)), end);
  return 1;
}

[[gnu::weak]] void arm_copy_init_data() {}
