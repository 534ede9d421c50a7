#include "gpu/hardware/translation.h"

#include "gpu/hardware/gpu.h"
#include "gpu/memory/init_data.h"
#include "gpu/reports/event_ring.h"
#include "gpu/requests/control.h"
#include "gpu/threads/work_state_lock.h"

namespace {
void load(u32 context) {
  write(kpqGpu, WordRegister<0x17030>{context});
  write(kpqGpu, WordRegister<0x17038>{static_cast<u32>(kpqShared.page_tables[context] >> 12)});
}

void invalidate_translations(u32 request) {
  using InvalidationRequest = WordRegister<0x17020>;  // the GPU clears the bits when it is done
  write(kpqGpu, InvalidationRequest{request});
  poll([=] { return !(read<InvalidationRequest>(kpqGpu).word & request); });
}

// Makes the GPU discard its cached entries of the context's page tables, from table level `level` on. The host changes
// the context's selector word together with the page tables. `word` is the selector word that the caller has read
// before this call; it is stored, so that later changes by the host are detected.
void invalidate_translations(u32 context, u32 level, u32 word) {
  report(GpuEvent::kTranslationsInvalidated, context, 0, level);
  const u32 level_bit = 8 >> level;  // 4 for level 1, 1 for level 3
  invalidate_translations(level_bit | context << 3);
  kpqShared.applied_selector_words[context] = word;
}

// Returns the first table level whose part of the host's selector word has changed.
u32 first_changed_level(u32 changed) {
  if (changed >> 22) return 1;
  return changed >> 12 ? 2 : 3;
}

bool is_valid(u32 context) { return kpqStateArea->valid_contexts[context / 32] >> context % 32 & 1; }
}  // namespace

void reload_page_tables(u32 context) {
  invalidate_translations(context, 1, kpqShared.selector_words[context]);
}

void kpqLoadTranslationContexts() {
  load(0);
  for (u32 context = 0; context < kGpuTranslationContextCount; ++context)
    if (is_valid(context)) load(context);
}

void kpqHALMaintenance() {
  constexpr u32 kAllContexts = 0x804;
  GpuFlush everything;
  everything.kind = 0x1'F73F;
  flush_gpu(everything);
  report(GpuEvent::kTranslationsInvalidated, 0, 1, 1);
  for (u32 context = 0; context < kGpuTranslationContextCount; ++context)
    if (is_valid(context)) kpqShared.applied_selector_words[context] = kpqShared.selector_words[context];
  invalidate_translations(kAllContexts);
}

void load_translation_context(const GpuDeviceControlCommand& command) {
  const u32 context = static_cast<u32>(command.as<GpuLoadTranslationContextCommand>().translation_context);
  if (context >= kGpuTranslationContextCount) return;
  const LockGuard lock(kpqWorkStateLock);
  load(context);
  reload_page_tables(context);
}

void refresh_translation(u32 context) {
  if (context >= kGpuTranslationContextCount) return;
  const u32 current = kpqShared.selector_words[context];
  const u32 changed = current ^ kpqShared.applied_selector_words[context];
  if (!changed) [[likely]]
    return;
  invalidate_translations(context, first_changed_level(changed), current);
}
