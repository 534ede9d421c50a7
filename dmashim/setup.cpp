// Applies the host's description of its hardware: addresses of register windows, and the available devices.
#include <algorithm>
#include <array>
#include <new>

#include "dmashim/device_types.h"
#include "dmashim/dma_endpoint.h"
#include "dmashim/shim_registers.h"
#include "dmashim/shims.h"
#include "kernel/devices/device.h"
#include "kernel/memory/vm.h"

namespace {
// Sets the window to the host's address and size, unless it is already mapped or the size is too small for the
// registers used. Only maps the start of a large window, since mapping all of it might exceed the page tables.
void set_register_window(RegisterWindow& window, u64 address, u64 size, u64 min_size) {
  constexpr u64 kMaxMapped = 16 << 20;
  if (window.rdi_mapped || !address || address % 8 || size < min_size) return;
  window = {address, std::min(size, kMaxMapped)};
}

void map(RegisterWindow& window) {
  if (window.base) ignore(KSQ_dev_map_registers(&window));
}

bool has_valid_interrupt_lines(const ShimSetup& setup) {
  constexpr u32 kLineNumber = 0x3FF, kLines = 128;
  return std::ranges::all_of(std::array{setup.unavailable_line, setup.timeout_line, setup.service_line},
                             [](u32 line) { return (line & kLineNumber) < kLines; });
}
}  // namespace

void shim_setup_apply(const HostMemory& record) {
  ShimSetup setups[kShimCount];
  if (!record.read(setups)) return;
  for (u32 i = 0; i < kShimCount; ++i) {
    const ShimSetup& setup = setups[i];
    if (!has_valid_interrupt_lines(setup)) continue;
    Shim& shim = shims[i];
    set_register_window(shim.window, setup.address, setup.size, kShimRegistersEnd);
    if (!is_always_on(i)) map(shim.window);
    shim.service_line = setup.service_line;
    shim.timeout_line = setup.timeout_line;
    shim.unavailable_line = setup.unavailable_line;
    shim.fifo_memory = std::min(setup.fifo_memory, kMaxFifoMemorySize);
  }
  shim_irq_setup_internal();
}

void mmio_map_apply(const HostMemory& record) {
  MmioWindow entries[kMmioMapEntryCount];
  if (!record.read(entries)) return;
  const auto place_entry = [&](RegisterWindow& window, MmioMapIndex entry, u64 min_size) {
    set_register_window(window, entries[entry].address, entries[entry].size, min_size);
  };
  place_entry(power_manager, kPowerManagerWindow, sizeof(u32));
  place_entry(shims[4].window, kShim4Window, kShimRegistersEnd);
  place_entry(shims[3].window, kShim3Window, kShimRegistersEnd);
  place_entry(fabric, kFabricWindow, sizeof(u32));
  map(power_manager);
  map(fabric);
  tunables_apply(fabric, fabric_tunables);  // the host may have sent them before the fabric's address
}

namespace {
constexpr u32 kMaxChannelsPerShim = 32;

void create(u32 number, TransferDirection direction, DeviceType type, u32 endpoint_index) {
  if (shim_channels[direction][number]) return;
  const u64 window = KSQ_vm_allocate_virtual_space(KSQ_VM_HOST_SHARED, DmaEndpoint::kWindowSize);
  if (!window) return;
  auto* const channel = new ShimChannel(number, direction, type);
  shim_channels[direction][number] = channel;
  channel->endpoint = new DmaEndpoint(endpoint_index, *channel, window);
  register_endpoint(channel->endpoint);
}

// Returns how many of the devices fit into the ranges of channel and endpoint numbers.
u32 usable_device_count(const DeviceKind& kind, const DeviceCount& requested, u32 base) {
  const u32 channels = std::min(kMaxChannelsPerShim, kChannelCount - base);
  return std::min(
      {requested.count, u32{kind.max_devices}, channels - std::min(channels, requested.first_channel)});
}
}  // namespace

void device_setup_apply(const HostMemory& record) {
  DeviceCount wanted[kDeviceTypeCount];
  if (!record.read(wanted)) return;
  u32 next_base = 0;
  for (u32 t = 0; t < kDeviceTypeCount; ++t) {
    const DeviceKind& kind = kDevices[t];
    const auto type = static_cast<DeviceType>(t);
    Shim& shim = shims[kind.shim];
    // Types that belong to the same shim are adjacent.
    const bool is_new = t == 0 || kDevices[t - 1].shim != kind.shim;
    if (is_new) shim.base = shim.end = next_base;

    const u32 count = usable_device_count(kind, wanted[t], shim.base);
    // A shim occupies the numbers of its channels and the unused numbers before its first channel (`gap`). The next
    // shim's numbers begin after them.
    const u32 gap = is_new && wanted[t].first_channel < kMaxChannelsPerShim ? wanted[t].first_channel : 0;
    const u32 counted_end = shim.end + gap + count;
    for (u32 device = 0; device < count; ++device) {
      const u32 number = shim.base + wanted[t].first_channel + device;
      const u32 endpoint_index = endpoint_of_device(type, device);
      if (kind.transmits) create(number, kMemoryToDevice, type, endpoint_index);
      if (kind.receives) create(number, kDeviceToMemory, type, endpoint_index + 1);
      shim.channels |= u64{1} << number;
      shim.end = std::max(shim.end, number + 1);
    }
    shim.end = std::min(std::max(shim.end, counted_end), kChannelCount);
    next_base = shim.end;
  }
}
