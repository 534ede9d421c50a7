// The default regions, except that the region of the overlay (the part of the image that is in DRAM) follows the image
// directly, so that calls can reach it.
#include "kernel/memory/vm.h"

namespace {
constexpr u64 kMegabyte = 1 << 20, kUpperAddressesStart = 0xFFFF'FFFF'0000'0000;
constexpr KSQ_vm_range kRegions[] = {
    {KSQ_VM_GENERAL, 4 * kMegabyte, 16 * kMegabyte},
    {KSQ_VM_STATIC_5, 16 * kMegabyte, 32 * kMegabyte},
    {KSQ_VM_HOST_SHARED, kUpperAddressesStart, kUpperAddressesStart + 144 * kMegabyte},
    {KSQ_VM_HEAP, kUpperAddressesStart + 144 * kMegabyte, kUpperAddressesStart + 176 * kMegabyte},
    {KSQ_VM_DEVICES, kUpperAddressesStart + 192 * kMegabyte, kUpperAddressesStart + 1216 * kMegabyte},
};
}  // namespace

constinit std::span<const KSQ_vm_range> _ksq_vm_configuration = kRegions;
