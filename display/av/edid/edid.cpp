/*
 * Reads the EDID over I2C, checks it, and passes each block to the parser for its type.
 * processEDID controls this: it resets the sink, sets defaults, copies and parses the EDID, reads
 * a separate DisplayID on DisplayPort, and publishes the native size last. The parsers share the
 * data and attributes of the sink, so their results add up over the blocks. Damaged extension
 * blocks stay in the copy with type 0, which keeps the offsets of the others intact and tells the
 * later steps that something is missing.
 */
#include "display/av/edid/edid.h"

#include <algorithm>
#include <numeric>

#include "display/av/base/dictionary.h"
#include "display/av/display_id/display_id.h"

namespace {
constexpr u32 kBlockSize = EdidBlock::extent, kExtensionCountOffset = 126;
constexpr u32 kEdidI2cAddress = 0x50;  // I2C address of the EDID
using Block = std::array<u8, kBlockSize>;

enum class BlockState { valid, all_zeros, wrong_checksum };
// The bytes of a valid block add up to a multiple of 256. That is also true of a block of zeros,
// so this case has to be tested first.
BlockState check_block(const Block& block) {
  if (std::ranges::all_of(block, [](u8 byte) { return byte == 0; })) return BlockState::all_zeros;
  return std::accumulate(block.begin(), block.end(), 0u) & 0xFF ? BlockState::wrong_checksum
                                                                : BlockState::valid;
}

// Reads a block, with several attempts. A damaged extension block is returned with type 0, so that it is ignored.
IoStatus read_block(PYXAVSink& sink, u32 index, Block& block) {
  // Only bad content is read again; an I2C error is returned at once. After three bad attempts the
  // base block gives an error, while an extension block counts as read.
  constexpr u32 kAttempts = 3;
  for (u32 attempt = 0; attempt < kAttempts; ++attempt) {
    const IoStatus status =
        sink.port.readI2C(kEdidI2cAddress, index * kBlockSize, std::as_writable_bytes(std::span(block)));
    if (status != IoStatus::ok) {
      SINK_LOG(sink, kAvError, "copyEDID", "Failed to read EDID blockID=%d ret=0x%08x, %s", index,
               static_cast<u32>(status), index ? "skipping" : "aborting");
      return status;
    }
    switch (check_block(block)) {
      case BlockState::valid: return IoStatus::ok;
      case BlockState::all_zeros:
        SINK_LOG(sink, kAvError, "copyEDID", "EDID read all zeros blockID=%d retry_count=%u", index, attempt);
        break;
      case BlockState::wrong_checksum:
        SINK_LOG(sink, kAvError, "copyEDID",
                 "EDID had bad checksum blockID=%d checksum=0x%02x retry_count=%u", index,
                 std::accumulate(block.begin(), block.end(), 0u) & 0xFF, attempt);
        if (sink.log.logs_details(kAvSinkElements))
          __PYXAVLogMessage(sink.port.object(), "copyEDID", block.data(), kBlockSize,
                            "EDID block %d:", index);
        // The next attempt overwrites this, so it only lasts after the final one. The original
        // bytes have to be logged before.
        block[0] = 0;
    }
  }
  return index ? IoStatus::ok : IoStatus::unknown;
}
}  // namespace

// The caller gets either the complete copy or null, since edid is assigned only at the end.
IoStatus copyEDID(PYXAVSink& sink, Ref<ZLKData>& edid) {
  constexpr u8 kNothing = 0x77;
  edid = nullptr;
  const auto blocks = ZLKMutableData::create();
  for (u32 index = 0, count = 1; index < count; ++index) {
    Block block{};
    const IoStatus status = read_block(sink, index, block);
    if (index == 0) {
      if (status != IoStatus::ok) return status;
      // The base block states how many extensions follow. With a value of 1 the loop runs twice;
      // the largest value, 255, leads to 256 blocks.
      count += block[kExtensionCountOffset];
    } else if (status != IoStatus::ok) {
      // Replaces whatever the failed read left in the buffer. The block is still appended, so that
      // the next ones keep their offsets.
      block.fill(kNothing);
      block[0] = 0;
    }
    if (!blocks->appendBytes(std::as_bytes(std::span(block)))) return IoStatus::no_memory;
  }
  edid = blocks;
  return IoStatus::ok;
}

namespace {
// The base block is recognised by its header and not by its position, because its first byte is 0,
// the same as the type of a damaged extension.
bool is_base_block(EdidBlock block) {
  constexpr u8 kHeader[] = {0, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0};
  return std::ranges::equal(block.first<std::size(kHeader)>(), kHeader);
}

void process_block(PYXAVSink& sink, EdidBlock block) {
  constexpr u8 kCea = 0x02, kTimings = 0x10, kInterface = 0x40, kDisplayId = 0x70;
  if (is_base_block(block)) {
    processEDIDBase(sink, block);
    return;
  }
  switch (block[0]) {
    case kCea: processEDIDCEA(sink, block); return;
    case kTimings: process_timing_extension(sink, block); return;
    case kInterface: process_display_interface_extension(sink, block); return;
    case kDisplayId:
      // An error is only logged, and the remaining blocks are still processed.
      if (const IoStatus status = read_display_id_block(sink, block); status != IoStatus::ok)
        SINK_LOG(sink, kAvError, "processEDID", "err=0x%08x", static_cast<u32>(status));
      return;
    default: SINK_LOG(sink, kAvWarning, "processEDID", "Unknown EDID extension type %u", block[0]);
  }
}

// Treats a display on an HDMI port as DVI until a block of its EDID contains HDMI data. If a block could not be read,
// it may have contained these data, so the display is treated as HDMI from the beginning.
void assume_dvi(PYXAVSink& sink, std::span<const u8> blocks) {
  // Starts behind the base block. If there are no extensions the loop does nothing, so a display
  // on an HDMI port with a single block becomes DVI.
  for (std::size_t at = kBlockSize; at < blocks.size(); at += kBlockSize)
    if (blocks[at] == 0) return;
  if (sink.data.port_type == kAvHdmi) sink.data.sink_type = kAvDvi;
}

void process_blocks(PYXAVSink& sink) {
  SinkDescription& data = sink.data;
  const std::span blocks(reinterpret_cast<const u8*>(sink.edid->getBytesNoCopy()), sink.edid->getLength());
  sink.attributes.publishObject("EDID", sink.edid);
  // These two calls use the initial sink type, before assume_dvi may change it.
  sink.enumerateBasicColorElements(data.sink_type, true);
  sink.enumerateBasicTimingElements(data.sink_type, true);
  // Must come before the blocks are processed, because parse_hdmi_block is what changes DVI back
  // to the type of the port. Called later, it would undo that.
  assume_dvi(sink, blocks);
  for (std::size_t at = 0; at + kBlockSize <= blocks.size(); at += kBlockSize) {
    const EdidBlock block(blocks.data() + at, kBlockSize);
    if (sink.log.logs_details(kAvSinkElements))
      __PYXAVLogMessage(sink.port.object(), "processEDID", block.data(), kBlockSize, "Processing EDID:");
    process_block(sink, block);
    SINK_DETAIL(sink, kAvSinkElements, "processEDID", "Processed EDID offset %d", static_cast<int>(at));
  }

  // Version 1.3 with the older HDMI block but without the HDMI Forum one.
  const bool is_legacy =
      data.edid_version == 1 && data.edid_revision == 3 && data.has_hdmi_block && !data.has_hdmi_forum_block;
  PYXAV::setDictionaryBoolean(sink.attributes.display.get(), "HasHDMILegacyEDID", is_legacy);
  if (data.limits.pixel_clock)
    PYXAV::setDictionaryNumber(sink.attributes.video.get(), "MaxPixelClock", data.limits.pixel_clock);
  // Decided after the loop, so that the result does not depend on the order of the blocks.
  if (!data.selects_rgb_range) data.dolby.encodings &= ~bit_mask({kEncodingDolbyHdmi});
  if (!data.selects_ycc_range) data.dolby.encodings &= ~bit_mask({kEncodingDolby});
  // Audio comes after the blocks because the sink type is settled by then: a display on an HDMI
  // port without any HDMI data may have become DVI.
  sink.enumerateBasicAudioElements(data.sink_type, true);
  if (data.has_physical_address) sink.port.setPhysicalAddress(data.physical_address);
}

// Publishes the native size: the one that the display reports, otherwise the size of its most preferred timing.
void publish_native_size(PYXAVSink& sink) {
  SinkDescription& data = sink.data;
  // If one of the two dimensions is missing, both are taken from the same timing, so that they fit
  // together.
  if (!data.native_width || !data.native_height) {
    SINK_DETAIL(sink, kAvSinkElements, "processEDID",
                "%s%snative format dimensions not available, using preferred mode",
                data.native_width ? "" : "H ", data.native_height ? "" : "V ");
    // Starting at 0 excludes timings with priority 0, such as the fractional twins of CEA codes.
    // Among equal priorities the first timing wins.
    u32 best = 0;
    for (const auto& object : *sink.preferred_timings) {
      const auto& timing = static_cast<const PYXAVVideoTimingElement&>(*object);
      if (timing.preferredPriority() <= best) continue;
      best = timing.preferredPriority();
      data.native_width = timing.active(0);
      data.native_height = timing.active(1);
    }
  }
  if (!data.native_width || !data.native_height) {
    SINK_LOG(sink, kAvWarning, "processEDID", "Native format pixel dimensions not found");
    return;
  }
  ZLKDictionary* const to = sink.attributes.display.get();
  PYXAV::setDictionaryNumber(to, "NativeFormatHorizontalPixels", data.native_width);
  PYXAV::setDictionaryNumber(to, "NativeFormatVerticalPixels", data.native_height);
}

// Returns whether the separate DisplayID of this display must not be read after its EDID, because reading it fails.
bool must_skip_display_id(const SinkAttributes& attributes) {
  return attributes.matchesSinkProduct("VLV", 0x91A8) || attributes.matchesSinkProduct("HLR", 0xAA02);
}
}  // namespace

// The result reports only whether the EDID could be copied. Errors of the separate DisplayID are
// logged, and the native size is published in any case, as timings may also come from elsewhere.
IoStatus processEDID(PYXAVSink& sink) {
  constexpr u32 kUnknownMaker = 0x756E'6B6E, kUnknownProduct = 0x717;
  // Must come first, otherwise data of the previous display would mix with those of the new one.
  sink.resetSinkData();
  SinkDescription& data = sink.data;
  ZLKDictionary* const product = sink.attributes.product_edid.get();
  // Placeholders, so that these attributes exist even if the EDID can't be read. A readable one
  // replaces the maker, as the test with the monitor shows.
  sink.attributes.publishObject("EDID UUID", uuid_string(std::array<u8, 16>{}));
  PYXAV::setDictionaryNumber(product, "LegacyManufacturerID", kUnknownMaker);
  PYXAV::setDictionaryNumber(product, "ProductID", kUnknownProduct);
  SINK_DETAIL(sink, kAvLifecycle, "processEDID",
              "Downstream port type is %s; initial downstream sink type is %s",
              PYXAV::link_type_name(data.port_type), PYXAV::link_type_name(data.sink_type));
  // The parsers extend or replace these defaults, so they have to be set before any block is read.
  data.base.colorimetries = bit_mask({kSRgb});
  data.cea.colorimetries = bit_mask({kSRgb, kBt601});
  data.limits.tmds_clock_divisor = 1;
  sink.port.publish("MaxTMDSClockDivisor", ZLKNumber::withNumber(1));

  const bool is_display_port = data.port_type == kAvDisplayPort;
  data.is_dual_link = data.port_type == kAvDvi && sink.port.is_dual_link();
  // On DisplayPort, the address of the EDID may hold a DisplayID instead, so this is tried first.
  // kFoundEdid means that there is an EDID after all; other ports start with that result and go
  // straight to copyEDID.
  const IoStatus first = is_display_port ? readDisplayID(sink, DisplayIdLocation::edid_address) : kFoundEdid;
  if (first != kFoundEdid)
    SINK_DETAIL(sink, kAvLifecycle, "processEDID", "DisplayID::Parser::readDisplayID(0) err 0x%08x",
                static_cast<u32>(first));
  IoStatus status = IoStatus::ok;
  if (first == kFoundEdid) {
    status = copyEDID(sink, sink.edid);
    if (status == IoStatus::ok)
      process_blocks(sink);
    else
      SINK_LOG(sink, kAvError, "processEDID", "copyEDID failure, ret=0x%08x", static_cast<u32>(status));
  }
  // Compares the maker and product, so it has to wait until the description has been read.
  if (is_display_port && must_skip_display_id(sink.attributes)) {
    SINK_DETAIL(sink, kAvLifecycle, "processEDID", "DisplayID readout skipped");
  } else if (is_display_port) {
    const IoStatus second = readDisplayID(sink, DisplayIdLocation::own_address);
    SINK_DETAIL(sink, kAvLifecycle, "processEDID", "DisplayID::Parser::readDisplayID(1) err 0x%08x",
                static_cast<u32>(second));
  }
  publish_native_size(sink);
  return status;
}
