// Creates the channels and their endpoints as the host counts the devices.
#include <algorithm>
#include <new>

#include "dmashim/device_types.h"
#include "dmashim/dma_endpoint.h"
#include "dmashim/shims.h"

namespace {
constexpr u32 kLocalChannels = 32;

void create(u32 number, Direction direction, DeviceType type, u32 endpoint_index) {
  auto* const channel = new ShimChannel(number, direction, type, endpoint_index);
  shim_channels[direction][number] = channel;
  channel->endpoint = new DmaEndpoint(endpoint_index, *channel);
  register_endpoint(channel->endpoint);
}

// How many of the devices have a channel number and an endpoint of their own.
u32 devices_in_bounds(const DeviceKind& kind, DeviceCount wanted, u32 base) {
  if (wanted.first_channel >= kLocalChannels || base + wanted.first_channel >= kChannels) return 0;
  return std::min({wanted.count, u32{kind.most_devices}, kLocalChannels - wanted.first_channel,
                   kChannels - base - wanted.first_channel});
}
}  // namespace

void device_setup_apply(const HostMemory& record) {
  DeviceCount counts[kDeviceTypes];
  if (!record.read(counts)) return;
  u32 channels_so_far = 0;  // up to the end of the previous type's shim
  for (u32 t = 0; t < kDeviceTypes; ++t) {
    const DeviceKind& kind = kDevices[t];
    const auto type = static_cast<DeviceType>(t);
    Shim& shim = shims[kind.shim];
    if (shim.base == 0) shim.base = channels_so_far;
    const u32 first = shim.base + counts[t].first_channel;
    const u32 count = devices_in_bounds(kind, counts[t], shim.base);
    if (shim.first == 0) shim.first = std::min(first, kChannels);
    shim.end = std::min((shim.end ? shim.end : shim.first) + count, kChannels);
    channels_so_far = shim.end;
    for (u32 device = 0; device < count; ++device) {
      const u32 endpoint_index = endpoint_of_device(type, device);
      if (kind.transmits) create(first + device, kMemoryToDevice, type, endpoint_index);
      if (kind.receives) create(first + device, kDeviceToMemory, type, endpoint_index + 1);
    }
  }
}
