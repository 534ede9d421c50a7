// The default regions, except that the overlay is next to the image, within reach of direct calls.
#include "kernel/memory/vm.h"

namespace {
constexpr u64 kMegabyte = 1 << 20, kUpperSpace = 0xFFFF'FFFF'0000'0000;
constexpr KSQ_vm_range kRegions[] = {
    {KSQ_VM_GENERAL, 4 * kMegabyte, 16 * kMegabyte},
    {KSQ_VM_STATIC_5, 16 * kMegabyte, 32 * kMegabyte},
    {KSQ_VM_HOST_SHARED, kUpperSpace, kUpperSpace + 144 * kMegabyte},
    {KSQ_VM_HEAP, kUpperSpace + 144 * kMegabyte, kUpperSpace + 176 * kMegabyte},
    {KSQ_VM_DEVICES, kUpperSpace + 192 * kMegabyte, kUpperSpace + 1216 * kMegabyte},
};
}  // namespace

constinit std::span<const KSQ_vm_range> _ksq_vm_configuration = kRegions;
