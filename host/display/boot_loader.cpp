#include "host/display/boot_loader.h"

namespace host {

DisplayAnswer BootLoader::send(BootRequestType type, DisplayMessageBytes payload) {
  if (!sessions_.is_connected()) sessions_.connect();
  const BootRequestHeader header{type, static_cast<u32>(sizeof header + payload.size())};
  std::vector<std::byte> request(header.length);
  std::memcpy(request.data(), &header, sizeof header);
  std::ranges::copy(payload, request.begin() + sizeof header);
  return sessions_["disp0-service"].command(kBootRequestPacketType, request, 1024);
}

IoStatus BootLoader::provide_resource(u32 resource, const Buffer& memory) {
  const struct [[gnu::packed]] {
    u32 count = 1;
    BootMemoryResource resource;
  } list{.resource = {true, resource, memory.address, static_cast<u32>(memory.bytes.size())}};
  return request(kBootSetMemoryResources, list);
}

BootSurface BootLoader::describe(const Surface& surface) {
  constexpr u32 kBgra = 1, kStandardColours = 1, kStandardCurve = 1, kLinear = 1, kBits = 32;
  return {.planes = {{.address = surface.memory.address,
                      .bits_per_pixel = kBits,
                      .bytes_per_row = surface.description.bytes_per_row,
                      .address_format = kLinear}},
          .plane_count = 1,
          .width = surface.description.width,
          .height = surface.description.height,
          .encoding = kBgra,
          .colour_space = kStandardColours,
          .transfer_function = kStandardCurve};
}

IoStatus BootLoader::set_layer(u32 index, const Surface& surface, s32 x, s32 y) {
  const auto& [width, height] = std::pair(surface.description.width, surface.description.height);
  return request(kBootSetLayer, BootLayer{.index = index,
                                          .surface = describe(surface),
                                          .source = {width, height, 0, 0},
                                          .destination = {width, height, x, y}});
}

}  // namespace host
