#include "display/av/display_id/display_id.h"

#include <algorithm>

#include "display/av/display_id/sink_delegate.h"

namespace {
#define LOG_SOURCE(...) SINK_LOG(sink_, kAvInfo, "DisplayID", __VA_ARGS__)

class I2cSource final : public DisplayID::DataSource {
 public:
  I2cSource(PYXAVSink& sink, DisplayIdLocation location) : sink_(sink), location_(location) {}

  IoStatus read(u32 offset, std::span<u8> to) override {
    constexpr u32 kBesideEdid = 0x50, kOwn = 0x52;
    const IoStatus status =
        sink_.port.readI2C(isDirect() ? kOwn : kBesideEdid, offset, std::as_writable_bytes(to));
    LOG_SOURCE("datasource: read %zu bytes => 0x%08x", to.size(), static_cast<u32>(status));
    return status;
  }
  bool isDirect() const override { return location_ == DisplayIdLocation::own_address; }

 private:
  PYXAVSink& sink_;
  const DisplayIdLocation location_;
};

class EdidBlockSource final : public DisplayID::DataSource {
 public:
  EdidBlockSource(PYXAVSink& sink, EdidBlock block) : sink_(sink), bytes_(block.subspan<1, 126>()) {}

  IoStatus read(u32 offset, std::span<u8> to) override {
    const bool fits = offset < bytes_.size() && to.size() <= bytes_.size() - offset;
    const IoStatus status = fits ? IoStatus::ok : IoStatus::bad_argument;
    if (fits) std::ranges::copy(bytes_.subspan(offset, to.size()), to.begin());
    LOG_SOURCE("datasource: read %zu bytes at offset %u => 0x%08x", to.size(), offset,
               static_cast<u32>(status));
    return status;
  }
  bool isDirect() const override { return false; }

 private:
  PYXAVSink& sink_;
  const std::span<const u8> bytes_;
};

#undef LOG_SOURCE

IoStatus read(PYXAVSink& sink, DisplayID::DataSource& source) {
  SinkDelegate delegate(sink);
  return DisplayID::Parser(source, delegate).readDisplayID();
}
}  // namespace

IoStatus readDisplayID(PYXAVSink& sink, DisplayIdLocation location) {
  I2cSource source(sink, location);
  return read(sink, source);
}
IoStatus read_display_id_block(PYXAVSink& sink, EdidBlock block) {
  EdidBlockSource source(sink, block);
  return read(sink, source);
}
