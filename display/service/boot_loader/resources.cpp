#include "display/library/log.h"
#include "display/service/boot_loader/boot_display.h"

namespace {
// What the pipe's parts use memory for, by the boot loader's numbers. Some take theirs again.
struct Use {
  u32 index;
  const char* name;
  u64 map_options;
  bool is_once;
};
constexpr Use kUses[] = {
    {3, "TZ", 0, true},
    {5, "PIODMA", KSQMemoryMap::kRemote, true},
    {6, "PSF", KSQMemoryMap::kRemote, true},
    {7, "ADCL", KSQMemoryMap::kRemote, false},
    {9, "LAC", KSQMemoryMap::kRemote, false},
    {10, "LAS", 0, true},
    {12, "LTS", 0, true},
};
}  // namespace

void BootDisplay::save_resource(const BootResource& resource) {
  const u32 index = resource.is_valid ? resource.index : 0;
  if (index >= kResources || has_resource_[index]) return;
  has_resource_[index] = true;
  for (const Use& use : kUses) {
    if (use.index != index) continue;
    const auto memory = make<GXV::MemoryDescriptor>(+resource.address, u64{resource.size},
                                                    static_cast<u32>(use.map_options | GXV::kReadWrite));
    if (!resource.address || !resource.size) {
      log_error("%s: Could not map %s\n", __func__, use.name);
      has_resource_[index] = false;
    } else {
      framebuffer_.pipe().take_region(index, memory);
      has_resource_[index] = use.is_once;
    }
  }
}
