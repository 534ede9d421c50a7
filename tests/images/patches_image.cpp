// An image with patch records of its own, placed between those of the kernel.
#include "kernel/image/patch.h"

PATCH_RECORD Patch<char[4]> last{.tag = 'LAST'};
PATCH_RECORD_IN(2) Patch<u32> second{.tag = '2ND_', .value = 2};
PATCH_RECORD_IN(4) Patch<u64> between{.tag = 'BETW'};

int main() {
  for (;;) asm volatile("wfi");
}
