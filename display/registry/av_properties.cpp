#include "display/registry/av_properties.h"

#include <algorithm>
#include <memory>

#include "display/library/log.h"
#include "display/link/link.h"
#include "display/protocol/registry_calls.h"
#include "kit/objects/serialize.h"

void publish_av_property(const char* key, ZLKObject& value) {
  auto output = ZLKSerialize::binarySerializer();
  if (!value.serialize(output)) {
    log_error("ZLKSerialize::serialize failed");
    return;
  }
  const auto bytes = output.bytes();
  if (!call_host(driver_calls::start_av_property, static_cast<u32>(bytes.size() + 1))) {
    log_error("GXV: setPYXAVPropStart failed\n");
    return;
  }
  const auto piece = std::make_unique<AvPropertyChunk>();  // too large for the stack
  for (std::size_t offset = 0; offset < bytes.size(); offset += piece->size()) {
    const auto part = bytes.subspan(offset, std::min(piece->size(), bytes.size() - offset));
    std::memcpy(piece->data(), part.data(), part.size());
    if (!call_host(driver_calls::add_to_av_property, *piece, static_cast<u32>(offset),
                   static_cast<u32>(part.size()))) {
      log_error("GXV: setPYXAVPropChunk failed\n");
      return;
    }
  }
  if (!call_host(driver_calls::end_av_property, key)) log_error("GXV: setPYXAVPropEnd failed\n");
}
