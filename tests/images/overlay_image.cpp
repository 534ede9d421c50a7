// image: TABLES _numbers CONST_TABLES _names SEGMENTS tests/images/overlay.ld
// An image with tables (kernel/image/table.h), and with segments of its own, which overlay.ld defines.
#include "common/types.h"
#include "kernel/image/table.h"

namespace {
[[gnu::section(".overlay_data")]] volatile u64 overlay_word = 0x0102030405060708;
[[gnu::section(".overlay_text"), gnu::noinline]] u64 overlay_function() { return overlay_word; }
[[gnu::section(".log_strings"), gnu::used]] const char log_text[] = "only the host sees this";

TABLE_RECORD(_numbers) u32 first = 1;
TABLE_RECORD(_names) const char* const name = "name";
TABLE_RECORD(_numbers) u32 second = 2;
}  // namespace

int main() {
  first = overlay_function();
  for (;;) asm volatile("wfi");
}
