#include "gpu/memory/translation.h"

#include "gpu/hardware/gpu.h"
#include "gpu/reports/event_ring.h"
#include "gpu/startup/init_data.h"

namespace {
void load(u32 context) {
  write(kpqGpu, GpuRegister<0x17030>{context});
  write(kpqGpu, GpuRegister<0x17038>{static_cast<u32>(kpqShared.page_tables[context] >> 12)});
}
}  // namespace

void kpqLoadTranslationContexts() {
  load(0);
  for (u32 context = 0; context < kGpuTranslationContexts; ++context)
    if (kpqStateArea->valid_contexts[context / 32] >> context % 32 & 1) load(context);
}

void refresh_translation(u32 context) {
  if (context >= kGpuTranslationContexts) return;
  const u32 wanted = kpqShared.selector_words[context];
  const u32 changed = wanted ^ kpqShared.known_selector_words[context];
  if (!changed) [[likely]]
    return;
  using Forget = GpuRegister<0x17020>;  // the GPU clears its bits
  const u32 level = changed >> 22 ? 1 : changed >> 12 ? 2 : 3;
  const u32 request = 8 >> level | context << 3;
  report(GpuEvent::kSelectorProgrammed, context, 0, level);
  write(kpqGpu, Forget{request});
  poll([=] { return !(read<Forget>(kpqGpu).word & request); });
  kpqShared.known_selector_words[context] = wanted;
}
