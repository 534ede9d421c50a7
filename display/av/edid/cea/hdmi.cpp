// Parses the HDMI data blocks of an EDID, which contain the highest speed of the link and the latencies of the display.
#include <algorithm>

#include "display/av/edid/cea/blocks.h"

namespace {
constexpr u64 kHdmiInfoFrameId = info_frame_id(0x81, 5, 0x03'0C00);
// Both HDMI blocks state speeds in steps of 5 MHz: 0x44 is 68 * 5 = 340 MHz. Even 255 steps,
// 1,275,000,000 Hz, fit into a u32.
constexpr u32 kTmdsClockUnit = 5'000'000;

// Brings the reported clock into the range from 165 to 340 MHz. Zero is stored unchanged, a value
// of 20 (100 MHz) becomes 165 MHz, and 45 gives 225 MHz. The upper limit is not applied to
// DisplayPort sinks.
void parse_max_tmds_clock(PYXAVSink& sink, u8 value) {
  constexpr u32 kMin = 165'000'000, kMax = 340'000'000;
  u32 clock = value * kTmdsClockUnit;
  if (clock && clock < kMin) {
    SINK_LOG(sink, kAvError, "processEDIDCEA3", "Probable invalid Max_TMDS_Clock of %uHz, limiting to 165Mhz",
             clock);
    clock = kMin;
  } else if (clock > kMax && sink.data.sink_type != kAvDisplayPort) {
    SINK_LOG(sink, kAvError, "processEDIDCEA3",
             "Limiting Max_TMDS_Clock to 340Mhz, reported as supporting %uHz", clock);
    clock = kMax;
  }
  sink.data.limits.tmds_clock = clock;
  sink.port.publish("MaxTMDSClock", ZLKNumber::withNumber(clock));
}

// RGB and 8 bits are added whatever the flags are. For example, 0x38 also adds 4:4:4, 10 bits and
// 12 bits, but not 16.
void parse_deep_colour_flags(SinkDescription& data, u8 flags) {
  constexpr u8 k444 = 0x08, k10Bits = 0x10, k12Bits = 0x20, k16Bits = 0x40;
  ColourCapabilities& cea = data.cea;
  cea.encodings |= bit_mask({kEncodingRgb}) | (flags & k444 ? bit_mask({kEncoding444}) : 0);
  cea.depths |= bit_mask({kDepth8}) | (flags & k10Bits ? bit_mask({kDepth10}) : 0) |
                (flags & k12Bits ? bit_mask({kDepth12}) : 0) | (flags & k16Bits ? bit_mask({kDepth16}) : 0);
  cea.ranges |= bit_mask({kRangeFull, kRangeLimited});
  // The named colour spaces take the place of kDefaultRgb, which therefore has to be removed and
  // not just supplemented.
  cea.colorimetries = (cea.colorimetries & ~bit_mask({kDefaultRgb})) | bit_mask({kBt601, kBt709, kSRgb});
  data.base.colorimetries = (data.base.colorimetries & ~bit_mask({kDefaultRgb})) | bit_mask({kSRgb});
}

// Publishes a latency under the interlaced key, and also under the other key unless that is null.
void publish_latency(PYXAVSink& sink, const char* key, const char* interlaced_key, u8 value) {
  // Zero means that no latency is given. Without this check the subtraction below would wrap
  // around.
  if (!value) return;
  // The byte is half the latency plus one: 1 is 0 ms, 51 is 100 ms.
  const u32 milliseconds = value * 2u - 2;
  if (key) sink.attributes.publishNumber(key, milliseconds);
  sink.attributes.publishNumber(interlaced_key, milliseconds);
}

void add_hdmi_vic_timings(PYXAVSink& sink, cea::Data codes) {
  // Indexed by the HDMI code minus one, so code 3 becomes CEA code 93.
  constexpr u8 kTelevisionCodes[] = {95, 94, 93, 98};
  for (u32 i = 0; i < codes.size(); ++i) {
    const u8 code = codes[i];
    // A bad code is skipped alone; the codes after it are still used.
    if (code == 0 || code > std::size(kTelevisionCodes)) {
      SINK_LOG(sink, kAvWarning, "processEDIDCEA3", "ignoring unknown HDMI_VIC %u", code);
      continue;
    }
    const u32 own = kTelevisionCodes[code - 1];
    SINK_DETAIL(sink, kAvSinkElements, "processEDIDCEA3", "H14b-VSDB HDMI_VIC_%u=%u, CEA VIC=%u", i + 1, code,
                own);
    const auto timing = PYXAVVideoTimingElement::initWithCEAShortID(own, false);
    sink.addElement(timing);
    // A timing that also exists at a fractional rate gets a second element for its other rate.
    if (timing->isFractionalRate()) sink.addElement(PYXAVVideoTimingElement::initWithCEAShortID(own, true));
  }
}

// Reads the optional fields: latencies and large timings. A field whose flag is not set takes no space.
void parse_optional_fields(PYXAVSink& sink, cea::Data data) {
  // The caller must make sure that there are at least 8 bytes, because the flags in byte 7 are
  // read without a check. The position of each later field depends on which fields precede it:
  // with flags 0xA0 the latencies are in bytes 8 and 9 and the video fields start at 10, with 0x20
  // they start at 8.
  constexpr u8 kLatency = 0x80, kInterlacedLatency = 0x40, kVideo = 0x20;
  constexpr u32 kPresence = 7;
  const u8 flags = data[kPresence];
  u32 at = kPresence + 1;
  // Reads a video and an audio latency and moves on by two bytes. It returns false if the block
  // ends too early, which also ends the parsing of later fields, as their position is then
  // meaningless.
  const auto read_pair = [&](bool is_interlaced) {
    if (data.size() < at + 2) return false;
    publish_latency(sink, is_interlaced ? nullptr : "VideoLatencyProgressiveMS", "VideoLatencyInterlacedMS",
                    data[at]);
    publish_latency(sink, is_interlaced ? nullptr : "AudioLatencyProgressiveMS", "AudioLatencyInterlacedMS",
                    data[at + 1]);
    at += 2;
    return true;
  };
  if (flags & kLatency && !read_pair(false)) return;
  // The first pair was published for interlaced timings too. This pair has to come second to
  // replace those values.
  if (flags & kInterlacedLatency && !read_pair(true)) return;
  if (!(flags & kVideo)) return;
  if (!sink.isInfoFrameSupported(kHdmiInfoFrameId)) {
    SINK_DETAIL(sink, kAvSinkElements, "processEDIDCEA3", "H14b VSIF Not Supported.");
    return;
  }
  if (data.size() < at + 2) return;
  // The upper three bits are the number of HDMI codes, from 0 to 7: 0x60 announces 3, starting at
  // the next byte. If the list is cut off, none of them is added.
  const u32 count = data[at + 1] >> 5;
  if (data.size() >= at + 2 + count) add_hdmi_vic_timings(sink, data.subspan(at + 2, count));
}

// The data still start with the three bytes of the vendor ID, so the address is in bytes 3 and 4.
// Later bytes are optional, and each is read only if the block is long enough.
void parse_hdmi_block(PYXAVSink& sink, cea::Data data) {
  SinkDescription& its = sink.data;
  its.has_hdmi_block = true;
  if (data.size() < 5) return;
  SINK_DETAIL(sink, kAvSinkElements, "processEDIDCEA3", "Processing H14b-VSDB");
  // Takes back the assumption of assume_dvi in edid.cpp, now that HDMI data have been found.
  if (its.sink_type == kAvDvi) its.sink_type = its.port_type;
  // The bytes 0x10 and 0x00 give the address 0x1000.
  its.physical_address = static_cast<u16>(data[3] << 8 | data[4]);
  its.has_physical_address = true;
  if (data.size() >= 6) parse_deep_colour_flags(its, data[5]);
  if (data.size() >= 7) parse_max_tmds_clock(sink, data[6]);
  if (data.size() >= 8) parse_optional_fields(sink, data);
}
}  // namespace

// Expects the data behind the vendor ID. Besides parse_vendor_block, apply_display_quirks calls it
// with bytes of its own, so a change of the offsets here affects both.
void cea::processEDIDCEA3HFVSDB(PYXAVSink& sink, Data data) {
  constexpr u32 kFastDivisor = 4;
  SinkDescription& its = sink.data;
  its.has_hdmi_forum_block = true;
  if (data.size() < 4) return;
  SINK_DETAIL(sink, kAvSinkElements, "processEDIDCEA3HFVSDB", "Processing HF-VSDB");
  its.limits.character_rate = data[1] * kTmdsClockUnit;
  // Replaces the divisor 1 that processEDID sets for every display at the start.
  its.limits.tmds_clock_divisor = kFastDivisor;
  sink.port.publish("MaxTMDSCharacterRate", ZLKNumber::withNumber(its.limits.character_rate));
  sink.port.publish("MaxTMDSClockDivisor", ZLKNumber::withNumber(kFastDivisor));
  its.scrambles_slow_links = data[2] & 0x08;
  its.can_request_reads = data[2] & 0x40;
  its.has_scdc = data[2] & 0x80;
  // The position in this table is the bit number in byte 3: 0x03 adds 10 and 12 bits, 0x04 adds 16
  // bits.
  constexpr u32 kDepthOf[] = {kDepth10, kDepth12, kDepth16};
  for (u32 i = 0; i < std::size(kDepthOf); ++i)
    if (data[3] >> i & 1) its.cea.depths_420 |= 1u << kDepthOf[i];
}

void cea::parse_vendor_block(PYXAVSink& sink, Data data) {
  if (data.size() < 3) return;
  SINK_DETAIL(sink, kAvSinkElements, "processEDIDCEA3",
              "Processing CEA v3 Vendor-Specific Data Block (VSDB). IEEE OUI=%02X-%02X-%02X, length=%d",
              data[2], data[1], data[0], static_cast<int>(data.size()));
  // The ID is stored with its lowest byte first, which is why the log prints the bytes backwards.
  switch (vendor_id(data)) {
    case kHdmiVendorId: parse_hdmi_block(sink, data); return;
    case kHdmiForumVendorId: processEDIDCEA3HFVSDB(sink, data.subspan(3)); return;
    default:
      SINK_DETAIL(sink, kAvSinkElements, "processEDIDCEA3", "Ignoring VSDB with unknown OUI %02X-%02X-%02X",
                  data[2], data[1], data[0]);
  }
}
