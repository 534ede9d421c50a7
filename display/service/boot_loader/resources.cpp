#include "display/library/log.h"
#include "display/service/boot_loader/boot_display.h"

namespace {
// The purposes for which the boot loader can provide memory. If `take` is null, this pipe does not use the memory.
struct MemoryPurpose {
  u32 index;
  const char *name, *refusal;
  void (GXV::UPPipe::*take)(Ref<KSQMemoryMap> memory) = nullptr;
  bool is_once = true;
};
constexpr const char *kCouldNotText = "Could not", *kUnableText = "Unable to";
constexpr MemoryPurpose kMemoryPurposes[] = {
    {kBootWorkMemoryIndex, "TZ", kCouldNotText, &GXV::UPPipe::set_tz_region},
    {5, "PIODMA", kCouldNotText},
    {6, "PSF", kCouldNotText},
    {7, "ADCL", kCouldNotText, nullptr, false},
    {9, "LAC", kCouldNotText},
    {10, "LAS", kCouldNotText},
    {kBootCompensationIndex, "dBIC", kUnableText, &GXV::UPPipe::set_dbic_region},
    {12, "LTS", kCouldNotText},
};
}  // namespace

void BootDisplay::save_resource(const BootResource& resource) {
  const u32 index = resource.is_valid ? resource.index : 0;
  if (index >= kResources || has_resource_[index]) return;
  has_resource_[index] = true;
  for (const MemoryPurpose& use : kMemoryPurposes) {
    if (use.index != index) continue;
    const auto memory = KSQMemoryMap::map_host_memory(resource.address, resource.size);
    if (!memory) log_error("%s: %s map %s\n", __func__, use.refusal, use.name);
    if (memory && use.take) (framebuffer_.pipe().*use.take)(memory);
    has_resource_[index] = memory && use.is_once;
  }
}
