#include "display/library/log.h"
#include "display/service/boot_loader/boot_display.h"

namespace {
// The purposes for which the boot loader can provide memory. If `take` is null, this pipe does not use the memory.
struct Use {
  u32 index;
  const char *name, *refusal;
  void (GXV::UPPipe::*take)(Ref<KSQMemoryMap> memory) = nullptr;
  bool is_once = true;
};
constexpr const char *kCouldNot = "Could not", *kUnable = "Unable to";
constexpr Use kUses[] = {
    {kBootWorkMemory, "TZ", kCouldNot, &GXV::UPPipe::set_tz_region},
    {5, "PIODMA", kCouldNot},
    {6, "PSF", kCouldNot},
    {7, "ADCL", kCouldNot, nullptr, false},
    {9, "LAC", kCouldNot},
    {10, "LAS", kCouldNot},
    {kBootCompensation, "dBIC", kUnable, &GXV::UPPipe::set_dbic_region},
    {12, "LTS", kCouldNot},
};
}  // namespace

void BootDisplay::save_resource(const BootResource& resource) {
  const u32 index = resource.is_valid ? resource.index : 0;
  if (index >= kResources || has_resource_[index]) return;
  has_resource_[index] = true;
  for (const Use& use : kUses) {
    if (use.index != index) continue;
    const auto memory = KSQMemoryMap::of_host(resource.address, resource.size);
    if (!memory) log_error("%s: %s map %s\n", __func__, use.refusal, use.name);
    if (memory && use.take) (framebuffer_.pipe().*use.take)(memory);
    has_resource_[index] = memory && use.is_once;
  }
}
