// A display for unit tests. The tests set the content of its memories, which the code under test reads over a link that
// supports every format.
#pragma once
// needs: display/av/edid display/av/edid/cea display/av/display_id display/av/sink display/av/elements
#include <algorithm>
#include <map>
#include <numeric>
#include <string>
#include <vector>

#include "display/av/sink/sink.h"

struct NativeDisplay : SinkPort {
  explicit NativeDisplay(u32 transport = kAvHdmi) : transport(transport) {}

  const ZLKObject* object() const override { return nullptr; }
  u32 getTransport() const override { return transport; }
  IoStatus readI2C(u32 address, u32 offset, std::span<std::byte> to) override {
    ++reads;
    const auto& memory = memories[address];
    if (offset + to.size() > memory.size()) return IoStatus::io_error;
    std::ranges::copy(std::as_bytes(std::span(memory)).subspan(offset, to.size()), to.begin());
    return IoStatus::ok;
  }
  IoStatus validateLink(LinkRecord& link, u32, u32) override {
    return validate ? validate(link) : IoStatus::ok;
  }
  CompressionCapabilities getDSCCapabilities(bool) const override { return compression; }
  bool supportsSource(u32, u32 direction) const override { return direction == kAvUpstream; }
  void publish(const char* key, Ref<ZLKObject> value) override { properties[key] = std::move(value); }
  void setPhysicalAddress(u16 address) override { physical_address = address; }
  void notifyRemoved(const SinkTopology&) override {}

  // Return an attribute of the display.
  u64 number(const char* key) const { return number(*sink.attributes.display, key); }
  static u64 number(const ZLKDictionary& dictionary, const char* key) {
    const auto* const value = _ZLKDynamicCast<ZLKNumber>(dictionary.getObject(key));
    return value ? value->getValue() : ~u64{0};
  }
  static std::string text(const ZLKDictionary& dictionary, const char* key) {
    const auto* const value = _ZLKDynamicCast<ZLKString>(dictionary.getObject(key));
    return value ? value->getCStringNoCopy() : "";
  }
  // Returns the first timing with this size and rate, or null.
  const PYXAVVideoTimingElement* timing(u32 width, u32 height, u32 hertz) const {
    for (const auto& element : sink.all) {
      const auto* const its = _ZLKDynamicCast<PYXAVVideoTimingElement>(element.get());
      if (its && its->isReal() && its->axis(0).active == width && its->axis(1).active == height &&
          its->syncRate(1) >> 16 == hertz)
        return its;
    }
    return nullptr;
  }

  u32 transport;
  CompressionCapabilities compression{};
  std::map<u32, std::vector<u8>> memories;  // content of each memory, by I2C address
  std::function<IoStatus(LinkRecord&)> validate;
  u32 reads = 0;
  std::map<std::string, Ref<ZLKObject>> properties;
  u32 physical_address = 0;
  PYXAVSink sink{*this};
};

inline void correct_checksum(std::span<u8> bytes) {  // corrects the last byte
  bytes.back() = static_cast<u8>(-std::accumulate(bytes.begin(), bytes.end() - 1, 0));
}
