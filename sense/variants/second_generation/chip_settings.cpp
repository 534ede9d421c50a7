#include "sense/platform/chip_settings.h"

#include "kernel/image/patches.h"

namespace {
constexpr RegisterPatch kRegisterPatches[] = {{0x2'4D08'0000, 4, 0, 4, 0xFFFF'FFFF, 0x11}};

constexpr RegisterPatch kInterruptRouting[] = {
    {0x2'4D01'8010, 12, 0, 4, 0, 0xFF5F'C003},
    {0x2'4D01'8010, 12, 4, 4, 0, 0x7FF3'0EFF},
    {0x2'4D01'8010, 12, 8, 4, 0, 0xFFFF'FFFF},
};
constexpr RegisterPatch kAdditionalInterruptRouting[] = {{0x2'4D00'040C, 8, 0, 4, 0, 0xE000}};
constexpr u32 kFirstRevisionWithAdditionalInterruptRouting = 0x10;
}  // namespace

const std::span<const RegisterPatch> soc_reg_patches = kRegisterPatches;

void route_interrupts() {
  ignore(apply_register_patches(kInterruptRouting));
  if (__ksq_patch_KSQ_soc_revision.read() >= kFirstRevisionWithAdditionalInterruptRouting)
    ignore(apply_register_patches(kAdditionalInterruptRouting));
}
