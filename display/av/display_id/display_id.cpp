#include "display/av/display_id/display_id.h"

#include <algorithm>

#include "display/av/display_id/sink_delegate.h"

namespace {
#define TELL(...) SINK_LOG(sink_, kAvSteps, "DisplayID", __VA_ARGS__)

class BusSource final : public DisplayID::Source {
 public:
  BusSource(PYXAVSink& sink, DisplayIdLocation place) : sink_(sink), place_(place) {}

  IoStatus read(u32 offset, std::span<u8> to) override {
    constexpr u32 kBesideEdid = 0x50, kOwn = 0x52;
    const IoStatus status =
        sink_.port.readI2C(isDirect() ? kOwn : kBesideEdid, offset, std::as_writable_bytes(to));
    TELL("datasource: read %zu bytes => 0x%08x", to.size(), static_cast<u32>(status));
    return status;
  }
  bool isDirect() const override { return place_ == DisplayIdLocation::own; }

 private:
  PYXAVSink& sink_;
  const DisplayIdLocation place_;
};

class BlockSource final : public DisplayID::Source {
 public:
  BlockSource(PYXAVSink& sink, EdidBlock block) : sink_(sink), bytes_(block.subspan<1, 126>()) {}

  IoStatus read(u32 offset, std::span<u8> to) override {
    const bool fits = offset < bytes_.size() && to.size() <= bytes_.size() - offset;
    const IoStatus status = fits ? IoStatus::ok : IoStatus::bad_argument;
    if (fits) std::ranges::copy(bytes_.subspan(offset, to.size()), to.begin());
    TELL("datasource: read %zu bytes at offset %u => 0x%08x", to.size(), offset, static_cast<u32>(status));
    return status;
  }
  bool isDirect() const override { return false; }

 private:
  PYXAVSink& sink_;
  const std::span<const u8> bytes_;
};

#undef TELL

IoStatus read(PYXAVSink& sink, DisplayID::Source& source) {
  SinkDelegate delegate(sink);
  return DisplayID::Parser(source, delegate).readDisplayID();
}
}  // namespace

IoStatus readDisplayID(PYXAVSink& sink, DisplayIdLocation place) {
  BusSource source(sink, place);
  return read(sink, source);
}
IoStatus read_display_id_block(PYXAVSink& sink, EdidBlock block) {
  BlockSource source(sink, block);
  return read(sink, source);
}
