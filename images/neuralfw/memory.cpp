#include "chip/neural.h"
#include "kernel/memory/vm.h"
#include "neural/framework/memory/memory_layout.h"

constinit const u64 sys_shared_base = chip::kNeuralHostWindowAddress;
constinit const u64 sys_shared_size = chip::kNeuralHostWindowSize;
constinit const u32 sys_extra_heap_size_min = 0x80'0000;

// The kernel's own regions begin at 1 GB, where the window to the host's memory ends.
namespace {
constexpr u64 kGigabyte = 1 << 30, kMegabyte = 1 << 20;
constexpr KSQ_vm_range kRegions[] = {
    {KSQ_VM_GENERAL, kGigabyte, kGigabyte + 512 * kMegabyte},
    {KSQ_VM_DEVICES, 2 * kGigabyte, 3 * kGigabyte},
    {KSQ_VM_HEAP, 3 * kGigabyte, 3 * kGigabyte + 32 * kMegabyte},
    {KSQ_VM_HOST_SHARED, 3 * kGigabyte + 512 * kMegabyte, 3 * kGigabyte + 656 * kMegabyte},
};
}  // namespace
constinit std::span<const KSQ_vm_range> _ksq_vm_configuration = kRegions;
