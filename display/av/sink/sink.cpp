#include "display/av/sink/sink.h"

#include <algorithm>

#include "display/av/base/dictionary.h"
#include "display/av/edid/edid.h"

bool PYXAVSink::containsElement(const PYXAVElement& element) const {
  return std::ranges::any_of(all, [&](const auto& each) { return each->isEqualTo(element); });
}

void PYXAVSink::addElements(const ZLKArray& elements) {
  for (const auto& object : elements)
    if (auto* const element = _ZLKDynamicCast<PYXAVElement>(object.get())) addElement(element);
}

void PYXAVSink::addElement(const Ref<PYXAVElement>& element) {
  if (!element) return;
  if (containsElement(*element)) {
    SINK_DETAIL(*this, kAvSinkElements, "addElement", "not adding existing element <%s:%p>.",
                element->class_name(), static_cast<void*>(element.get()));
    return;
  }
  all.push_back(element);
  element->set_id(all.size());
  if (auto* const timing = _ZLKDynamicCast<PYXAVVideoTimingElement>(element.get())) {
    if (timing->isPreferred()) preferred_timings->setObject(element);
    add_downstream_timing(*timing);
  } else if (const auto* const colour = _ZLKDynamicCast<PYXAVVideoColorElement>(element.get())) {
    add_colours_convertible_to_420(*colour);
  }
}

// Some links convert timings on the way to the display. For these, adds the timing that must be sent, with a reference
// to the timing that the display receives.
void PYXAVSink::add_downstream_timing(PYXAVVideoTimingElement& timing) {
  constexpr u64 kOnTheWay = 1000;  // the downstream timing's identifier minus that of the upstream timing
  if (timing.hasDownstream() || !port.supportsDownstreamTimings()) return;
  const auto upstream = port.createDownstreamTiming(timing);
  if (!upstream) return;
  const auto downstream = PYXAVVideoTimingElement::initWithElement(timing);
  upstream->setDownstream(downstream);
  addElement(upstream);
  downstream->set_id(upstream->id() + kOnTheWay);
  SINK_DETAIL(*this, kAvSinkElements, "addElement", "added timing ID %llu with downstream timingID %llu ",
              static_cast<unsigned long long>(upstream->id()),
              static_cast<unsigned long long>(downstream->id()));
}

// Some links convert colours to 4:2:0 on the way to the display. For these, adds the colour modes that can be sent,
// each with a reference to the 4:2:0 mode that the display receives.
void PYXAVSink::add_colours_convertible_to_420(const PYXAVVideoColorElement& colour) {
  const ColourRecord& last = colour.colorData();
  if (last.encoding != kEncoding420 || !port.supportsSource(kAvVideo, kAvDownstream)) return;
  const auto add = [&](u32 encoding, u32 depth) {
    ColourRecord record = last;
    record.encoding = encoding;
    record.depth = kBitsPerComponent[depth];
    record.flags = isDSCSupportedForColor(encoding, depth, kAvDownstream);
    const auto converted =
        PYXAVVideoColorElement::createColorElement(record, colour.standardType(), colour.characteristics());
    converted->set_virtual(colour.is_virtual());
    converted->setDownstream(const_cast<PYXAVVideoColorElement*>(&colour));
    addElement(converted);
  };
  if (last.depth >= kBitsPerComponent[kDepth10] && port.supportsYCbCr420To422Conversion())
    for (const u32 encoding : {kEncoding422, kEncoding422DisplayPort})
      add(encoding, last.depth > kBitsPerComponent[kDepth12] ? kDepth16 : kDepth12);
  if (last.depth == kBitsPerComponent[kDepth8] && port.supportsYCbCr420To444Conversion())
    add(kEncoding444, kDepth8);
}

void PYXAVSink::clearElements() {
  combined.clear();
  audio_formats.clear();
  channel_layouts.clear();
  timings.clear();
  colours.clear();
  vendor_blocks.clear();
  preferred_timings = make<PYXAVElementArray>();
}

void PYXAVSink::resetElements() {
  clearElements();
  all.clear();
  resetSinkData();
  port.notifyRemoved({});
}

void PYXAVSink::resetSinkData() {
  edid = nullptr;
  hdr_static_metadata_types = ZLKArray::create();
  attributes.reset();
  topology = {};
  data = {};
  data.port_type = data.sink_type = port.getTransport();
}

namespace {
template <typename Element>
bool append_if_type_matches(PYXAVSink::List<Element>& to, const Ref<PYXAVElement>& element) {
  auto* const own = _ZLKDynamicCast<Element>(element.get());
  if (own) to.push_back(own);
  return own;
}
}  // namespace

void PYXAVSink::visitElements() {
  for (const auto& element : all)
    if (!append_if_type_matches(timings, element) && !append_if_type_matches(colours, element) &&
        !append_if_type_matches(audio_formats, element) &&
        !append_if_type_matches(channel_layouts, element) && !append_if_type_matches(vendor_blocks, element))
      SINK_DETAIL(*this, kAvLifecycle, "visitElements", "unexpected element type <%s:%p>.",
                  element->class_name(), static_cast<void*>(element.get()));
}

Ref<ZLKArray> PYXAVSink::copyCombinedElements() const {
  auto array = ZLKArray::withCapacity(combined.size());
  for (const auto& element : combined) array->setObject(element);
  return array;
}

// Returns whether the link supports this kind of info frame. An adapter to HDMI only supports the oldest ones.
bool PYXAVSink::isInfoFrameSupported(u64 kind) const {
  constexpr u32 kVendorSpecific = 0x81, kVideo = 0x82, kAudio = 0x84, kHdmi = 0x03'0C00;
  const u32 transport = port.getTransport();
  if (transport == kAvHdmi) return true;
  if (transport != kAvDisplayPort) return false;
  if (data.port_type != kAvHdmi) return data.port_type == kAvDisplayPort;
  const u32 type = kind & 0xFF;
  const u32 length = kind >> 32 & 0xFF;
  if (type == kVendorSpecific) return kind >> 40 == kHdmi && (length == 0 || length == 5);
  return type == kVideo || type == kAudio;
}

bool PYXAVSink::isDSCSupportedForColor(u32 encoding, u32 depth, u32 direction) const {
  constexpr u8 kNone = 15;  // a bit that is never set, for encodings that can't be compressed
  constexpr u8 kFlags[] = {2, 5, 4, 3, kNone, kNone, 4, kNone, 4, 4, kNone, 3, 2};
  constexpr u32 kFirstDepth = 9;  // position of the flag for a colour depth of 8 bits
  if (direction != kAvUpstream || encoding >= std::size(kFlags) || depth < kDepth8 || depth > kDepth12)
    return false;
  return has_bit(compression.flags, kFlags[encoding]) &&
         has_bit(compression.flags, kFirstDepth + depth - kDepth8);
}
