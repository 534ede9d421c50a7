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
constexpr const char *kCouldNotPrefix = "Could not", *kUnableToPrefix = "Unable to";
constexpr MemoryPurpose kMemoryPurposes[] = {
    {kBootWorkMemoryIndex, "TZ", kCouldNotPrefix, &GXV::UPPipe::set_tz_region},
    {5, "PIODMA", kCouldNotPrefix},
    {6, "PSF", kCouldNotPrefix},
    {7, "ADCL", kCouldNotPrefix, nullptr, false},
    {9, "LAC", kCouldNotPrefix},
    {10, "LAS", kCouldNotPrefix},
    {kBootBurnInCompensationIndex, "dBIC", kUnableToPrefix, &GXV::UPPipe::set_dbic_region},
    {12, "LTS", kCouldNotPrefix},
};
}  // namespace

void BootDisplay::save_resource(const BootMemoryResource& resource) {
  const u32 index = resource.is_valid ? resource.index : 0;
  if (index >= kBootResourceCount || has_resource_[index]) return;
  has_resource_[index] = true;
  for (const MemoryPurpose& use : kMemoryPurposes) {
    if (use.index != index) continue;
    const auto memory = KSQMemoryMap::map_host_memory(resource.address, resource.size);
    if (!memory) log_error("%s: %s map %s\n", __func__, use.refusal, use.name);
    if (memory && use.take) (framebuffer_.pipe().*use.take)(memory);
    has_resource_[index] = memory && use.is_once;
  }
}
