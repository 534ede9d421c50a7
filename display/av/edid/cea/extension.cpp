/*
 * Turns one CEA extension block into elements and numbers of the sink. processEDIDCEA looks at the
 * revision and runs up to three steps: data blocks, flags, then detailed timings. The data blocks
 * are walked once by a reader that passes them on by tag but holds video blocks back, since the
 * YCbCr 4:2:0 data of a later block applies to them. Corrections for particular displays come
 * between this walk and the held-back timings. All steps write to the same sink data, so a later
 * one adds to or replaces what an earlier one stored.
 */
#include <algorithm>
#include <array>
#include <cstdio>

#include "display/av/edid/cea/blocks.h"

namespace {
using cea::Data;

enum Tag : u8 { kAudio = 1, kVideo = 2, kVendor = 3, kSpeakers = 4, kTransferCurve = 5, kExtended = 7 };

struct HexText {  // the data of a block, for the log
  explicit HexText(Data data) {
    char* at = text;
    for (const u8 byte : data) at += std::snprintf(at, 4, at == text ? "%02x" : " %02x", byte);
  }
  // A block length has five bits, so there are at most 31 bytes: 2 + 30 * 3 = 92 characters and
  // the final zero fit into 94. The initial zeros make the text of an empty block an empty string.
  char text[31 * 3 + 1]{};
};

// Collects the timings of all blocks and adds them at the end, because later blocks contain more data about them.
class DataBlockReader {
 public:
  explicit DataBlockReader(PYXAVSink& sink) : sink_(sink) {}

  // Blocks in front of the one that is too long keep their effect.
  bool read(Data blocks) {  // returns false if a block exceeds the extension
    for (u32 at = 0; at < blocks.size();) {
      // The header byte holds the tag in its upper three bits and the length in the lower five:
      // 0x23 is tag 1 with 3 bytes of data.
      const u32 length = blocks[at] & 0x1F;
      // The header takes one of the remaining bytes, so with 4 bytes left the longest valid length
      // is 3. The subtraction can't wrap, because at is below the size here.
      if (length >= blocks.size() - at) return false;
      read(blocks[at] >> 5, blocks.subspan(at + 1, length));
      // Counting the header guarantees progress even for a block of length 0.
      at += length + 1;
    }
    return true;
  }
  // Must run after read(), when ycbcr420_ has its final content.
  void add_timings() {
    for (const Data codes : timings_)
      if (!codes.empty()) cea::processEDIDCEA3Video(sink_, codes, false, ycbcr420_);
  }

 private:
  void read(u32 tag, Data data) {
    SINK_DETAIL(sink_, kAvSinkElements, "processEDIDCEA3",
                "Processing CEA v3 Data Block type %d, data[%u]={ %s }", tag, static_cast<u32>(data.size()),
                HexText(data).text);
    switch (tag) {
      case kAudio: cea::parse_audio(sink_, data); return;
      case kVideo: defer(data); return;
      case kVendor: cea::parse_vendor_block(sink_, data); return;
      case kSpeakers: cea::parse_speakers(sink_, data); return;
      case kExtended: cea::parse_extended_block(sink_, data, ycbcr420_); return;
      case kTransferCurve:
        SINK_LOG(sink_, kAvWarning, "processEDIDCEA3", "ignoring unsupported CEA data block with tag %u",
                 tag);
        return;
      default:
        SINK_LOG(sink_, kAvWarning, "processEDIDCEA3", "ignoring CEA data block with Reserved tag %u", tag);
        return;
    }
  }
  void defer(Data codes) {
    SINK_DETAIL(sink_, kAvSinkElements, "processEDIDCEA3", "Deferring processing of CEA v3 Video Data Block");
    // An empty entry counts as free, so an empty video block takes no slot. Once four blocks are
    // stored, further ones are dropped.
    const auto free = std::ranges::find_if(timings_, [](Data its) { return its.empty(); });
    if (free != timings_.end()) *free = codes;
  }

  PYXAVSink& sink_;
  std::array<Data, 4> timings_;
  cea::Ycbcr420Timings ycbcr420_;
};

// Corrects the data of displays that are known to report wrong abilities.
void apply_display_quirks(PYXAVSink& sink) {
  constexpr u32 kHighestOfHdmi = 340'000'000;
  // Has the layout that processEDIDCEA3HFVSDB expects, without the vendor ID: 0x78 is 120 * 5 MHz
  // = 600 MHz, 0x80 sets has_scdc, and 0x03 adds 10 and 12 bits for 4:2:0.
  constexpr u8 kFastHdmi[] = {0x01, 0x78, 0x80, 0x03};
  SinkDescription& data = sink.data;
  const SinkAttributes& its = sink.attributes;
  const bool is_fast = its.matchesSinkProduct("BNQ", 0x802D) || its.matchesSinkProduct("BNQ", 0x8030);
  if (is_fast && !data.has_hdmi_forum_block) {
    SINK_DETAIL(sink, kAvSinkElements, "overrideEDIDCEA3VendorSpecific", "Override HF-VSDB");
    cea::processEDIDCEA3HFVSDB(sink, kFastHdmi);
  }
  if (is_fast || its.matchesSinkProduct("SAM", 0x0F1C)) {
    SINK_DETAIL(sink, kAvSinkElements, "overrideEDIDCEA3VendorSpecific",
                "Override max TMDS clock to 0x44 (340MHz) in H14b-VSDB");
    data.limits.tmds_clock = kHighestOfHdmi;
  }
  if (!data.is_display_port || (!data.limits.tmds_clock && !data.limits.character_rate)) return;
  SINK_LOG(sink, kAvNotice, "processEDIDCEA3", "Ignoring HDMI TMDS limits for DisplayPort sink...");
  data.limits.tmds_clock = data.limits.character_rate = 0;
}

void parse_descriptors(PYXAVSink& sink, EdidBlock block) {
  constexpr u32 kMin = 4, kEnd = 127, kTelevision = 2;
  SINK_DETAIL(sink, kAvSinkElements, "processEDIDCEA1", "Processing CEA Extension v1");
  // Byte 2 is the offset of the first descriptor. A value below 4 would point into the header and
  // means that there are none.
  if (block[2] < kMin) return;
  // Byte 127 is the checksum, so a descriptor must end before it. From offset 4, six descriptors
  // fit, the last one at 94; the next would end at 130.
  for (u32 at = block[2]; at + EdidDescriptor::extent <= kEnd; at += EdidDescriptor::extent)
    processEDIDDetailed(sink, EdidDescriptor(block.data() + at, EdidDescriptor::extent), kTelevision, false);
}

void parse_extension_flags(PYXAVSink& sink, u8 flags) {
  constexpr u32 kShowsBorders = 2;
  SINK_DETAIL(sink, kAvSinkElements, "processEDIDCEA2", "Processing CEA Extension v2: detailedFlags=0x%08x",
              flags);
  SinkDescription& data = sink.data;
  // The lower four bits are a number, the upper four are separate flags. The masks below are only
  // extended, which keeps the abilities found in data blocks.
  data.native_timings = flags & 0x0F;
  data.cea.encodings |= bit_mask({kEncodingRgb});
  if (flags & 0x10) {
    data.cea.encodings |= bit_mask({kEncoding422, kEncoding422DisplayPort});
    if (sink.port.supportsHDMITunneling()) data.cea.encodings |= bit_mask({kEncoding422Hdmi});
  }
  if (flags & 0x20) data.cea.encodings |= bit_mask({kEncoding444});
  if (flags & 0x40) sink.addElements(*PYXAVAudioElement::createBasicAudioElements(false));
  if (flags & 0x80) data.base.scan = kShowsBorders;
  data.cea.depths |= bit_mask({kDepth8});
  data.cea.ranges |= bit_mask({kRangeFull, kRangeLimited});
  data.cea.colorimetries |= bit_mask({kBt601, kBt709});
}

void parse_data_blocks(PYXAVSink& sink, EdidBlock block) {
  constexpr u32 kFirst = 4;
  SINK_DETAIL(sink, kAvSinkElements, "processEDIDCEA3", "Processing CEA Extension v3");
  const u32 end = block[2];
  // The data blocks lie between the header and the first descriptor, so an offset of 4 means that
  // there are none. An offset above 128 would lead out of the block.
  if (end <= kFirst || end > block.size()) return;
  DataBlockReader blocks(sink);
  // The corrections are skipped if the walk stopped early, but the video blocks collected until
  // then are still added.
  if (blocks.read(Data(block).subspan(kFirst, end - kFirst))) apply_display_quirks(sink);
  blocks.add_timings();
}
}  // namespace

// Parses an EDID extension for televisions. Each revision of its format extends the previous one.
void processEDIDCEA(PYXAVSink& sink, EdidBlock block) {
  constexpr u32 kCutsBorders = 1;
  SinkDescription& data = sink.data;
  // Counted before parsing, so the value is 1 while the first extension is read.
  // processEDIDCEA3Video relies on this to prefer the first timing of that extension only.
  ++data.cea_extensions;
  if (data.sink_type != kAvDisplayPort) data.base.scan = data.cea.scan = kCutsBorders;
  SINK_DETAIL(sink, kAvSinkElements, "processEDIDCEA", "Processing CEA Extension");
  const u8 revision = block[1];
  // An unknown revision still counts as an extension and keeps the scan setting from above.
  if (revision == 0 || revision > 3) return;
  if (revision == 3) parse_data_blocks(sink, block);
  if (revision >= 2) parse_extension_flags(sink, block[3]);
  parse_descriptors(sink, block);
}
