/*
 * Carries what the DisplayID parser finds into a sink: timings and vendor blocks become elements,
 * while identification, sizes and backlight limits become attributes or fields. The first methods
 * answer the parser's questions about damaged sections and blocks, and the parserDidParse methods
 * store the content. All three kinds of timing share the counter sink_.data.display_id_timings,
 * which selects the first timing and lowers the score of later ones, so the order of the blocks
 * matters. The native size is shared too: the tile topology supplies it if the display parameters
 * have not.
 */
#include "display/av/display_id/sink_delegate.h"

#include <algorithm>

#include "display/av/base/dictionary.h"
#include "display/av/edid/edid.h"

using DisplayID::Block, DisplayID::Section;

// Uses the member sink_, so it works only inside SinkDelegate; the free function below calls
// SINK_LOG directly.
#define LOG_DISPLAY_ID(...) SINK_LOG(sink_, kAvInfo, "DisplayID", __VA_ARGS__)

// Runs before the parser overwrites the length, so section.length() is still the value that was
// read.
void SinkDelegate::parserWillFixSectionLength(const Section& section, u32 length) {
  LOG_DISPLAY_ID("delegate: warning: section length: 0x%02X should be 0x%02X", section.length(), length);
}
bool SinkDelegate::parserDidReadSection(const Section& section, u8 expected_checksum, bool is_valid) {
  const char* const state = is_valid ? "valid" : "invalid";
  // The version is packed into two halves of a byte: 0x13 is 1.3 and 0x20 is 2.0.
  const u32 major = section.version() >> 4, minor = section.version() & 0x0F;
  // A product type other than 0 marks the base section. The timing methods use the same test to
  // find the display's first timing.
  if (section.product_type())
    LOG_DISPLAY_ID(
        "delegate: %s base section, version %u.%u, product type %u, %u extensions, checksum 0x%02X "
        "(expected 0x%02X)",
        state, major, minor, section.product_type(), section.extension_count(), section.checksum(),
        expected_checksum);
  else
    LOG_DISPLAY_ID("delegate: %s extension section, version %u.%u, checksum 0x%02X (expected 0x%02X)", state,
                   major, minor, section.checksum(), expected_checksum);
  if (!is_valid) LOG_DISPLAY_ID("delegate: warning: invalid section will be ignored");
  // False makes the parser ask parserShouldRereadSection whether to try again.
  return is_valid;
}
bool SinkDelegate::parserShouldRereadSection(u32 offset, u32 errors, bool is_direct) {
  constexpr u32 kFewTimes = 3, kManyTimes = 10;
  // The count includes the read that has just failed, so a section is read at most 3 times in all
  // if the source is direct, and 10 times otherwise.
  if (errors >= (is_direct ? kFewTimes : kManyTimes)) return false;
  LOG_DISPLAY_ID("delegate: warning: re-reading section at offset 0x%04X, errorCount=%u", offset, errors);
  return true;
}
// The block is already shortened here, so block.length() would give the corrected value; the
// stated length survives only in byte 2 of its header.
void SinkDelegate::parserWillFixBlockLength(const Section&, const Block& block, u32 length) {
  LOG_DISPLAY_ID("delegate: warning: correcting block tag 0x%02X (%s) length: 0x%02X should be 0x%02X",
                 block.tag(), DisplayID::block_name(block.tag()), block.bytes[2], length);
}
bool SinkDelegate::parserDidReadBlock(const Section&, const Block& block) {
  LOG_DISPLAY_ID("delegate: block tag 0x%02X (%s) length 0x%02X", block.tag(),
                 DisplayID::block_name(block.tag()), block.length());
  // No block is held back: each one goes on to parse_block, whatever its tag.
  return true;
}

// The preference must be set before this call, because the log line reports it. The rate has 16
// fractional bits and is cut to whole hertz, so 59.94 is logged as 59.
void SinkDelegate::add(const char* kind, const Ref<PYXAVVideoTimingElement>& timing) {
  LOG_DISPLAY_ID("Adding %s%s timing for %d x %d @ %d%s", timing->isPreferred() ? "preferred " : "", kind,
                 timing->active(0), timing->active(1), timing->preciseSyncRate(1) >> 16,
                 timing->isInterlaced() ? "i" : "p");
  sink_.addElement(timing);
}

namespace {
// One display needs longer lines than it specifies.
DisplayID::Timing correct_timing(const PYXAVSink& sink, const DisplayID::Timing& timing) {
  constexpr DisplayID::TimingAxis kHorizontal{2560, 160, 8, 32, true}, kVertical{2880, 82, 1, 8, false};
  constexpr u32 kClock = 483'370'000, kNeededClock = 497'610'000, kNeededBlank = 240;
  // Everything except is_preferred must match, so the display's other timings stay as they are.
  // The product is looked up only after the numbers agree.
  if (timing.pixel_clock != kClock || timing.is_interlaced || timing.aspect_ratio ||
      timing.across != kHorizontal || timing.down != kVertical ||
      !sink.attributes.matchesSinkProduct("GSM", 23412))
    return timing;
  SINK_LOG(sink, kAvInfo, "DisplayID", "R508 2560x2880p60 extra blanking override");
  DisplayID::Timing needed = timing;
  // Clock and blanking must change together to keep the refresh rate: 483,370,000 / (2720 x 2962)
  // and 497,610,000 / (2800 x 2962) are both about 60 Hz. The sync pulse stays in place, so the 80
  // extra pixels lengthen the back porch from 120 to 200.
  needed.pixel_clock = kNeededClock;
  needed.across.blank = kNeededBlank;
  return needed;
}
}  // namespace

void SinkDelegate::parserDidParseTiming(const Section& section, const DisplayID::Timing& parsed) {
  // Indexed by the aspect ratio code of the timing; code 0 and codes beyond the table give 0.
  constexpr u8 kAspectRatios[] = {0, 9, 10, 11, 13, 14, 15, 16, 17};
  constexpr u32 kMonitor = 1;
  const DisplayID::Timing its = correct_timing(sink_, parsed);
  LOG_DISPLAY_ID("delegate: timing %lluHz %s aspect %u preferred %d: H %u/%u/%u/%u%c V %u/%u/%u/%u%c",
                 static_cast<unsigned long long>(its.pixel_clock), its.is_interlaced ? "i" : "p",
                 its.aspect_ratio, its.is_preferred, its.across.active, its.across.blank,
                 its.across.sync_offset, its.across.sync_width, its.across.is_positive ? '+' : '-',
                 its.down.active, its.down.blank, its.down.sync_offset, its.down.sync_width,
                 its.down.is_positive ? '+' : '-');
  // Without this check the unsigned subtraction for the back porch in convert could wrap around to
  // a huge number.
  const auto is_possible = [](const DisplayID::TimingAxis& axis) {
    return axis.sync_offset + axis.sync_width <= axis.blank;
  };
  // The back porch is what offset and sync pulse leave of the blanking: 2560 active and 160 blank
  // pixels with offset 8 and width 32 give a total of 2720 and a back porch of 120.
  const auto convert = [](const DisplayID::TimingAxis& axis) {
    return TimingAxis{.total = axis.active + axis.blank,
                      .active = axis.active,
                      .sync_width = axis.sync_width,
                      .back_porch = axis.blank - axis.sync_offset - axis.sync_width,
                      .front_porch = axis.sync_offset,
                      .rate = 0,
                      .polarity = axis.is_positive,
                      .pixel_repetition = 0};
  };
  // The record holds the clock in 32 bits, so anything above 4,294,967,295 Hz is dropped rather
  // than cut off. Timings dropped here are not counted.
  if (!is_possible(its.across) || !is_possible(its.down) || its.pixel_clock > ~0u) return;
  TimingRecord record{
      .flags = its.is_interlaced ? TimingRecord::kInterlaced : 0u,
      .axes = {convert(its.across), convert(its.down)},
      .pixel_clock = static_cast<u32>(its.pixel_clock),
      .aspect_ratio = its.aspect_ratio < std::size(kAspectRatios) ? kAspectRatios[its.aspect_ratio] : 0u,
      .scan = 0};
  PYXAV::computeTimingRates(record);
  const auto timing = PYXAVVideoTimingElement::initWithData(record, {.standard_type = kMonitor});
  if (!timing) return;
  // The increment stands left of the && so that timings in extension sections are counted as well.
  // Only a timing of the base section can be the first.
  const bool is_first = ++sink_.data.display_id_timings == 1 && section.product_type();
  // The counter already includes this timing, so the second one gets 4000 - 2 = 3998 and earlier
  // timings score higher.
  timing->setPreferred(is_first || its.is_preferred,
                       is_first ? kFirstTimingScore : kLaterTimingScore - sink_.data.display_id_timings);
  add("detailed", timing);
}

void SinkDelegate::parserDidParseTimingCode(const Section& section, u32 code,
                                            DisplayID::TimingCodeType type) {
  using Type = DisplayID::TimingCodeType;
  constexpr const char* kNames[] = {"DMT", "CEA", "HDMI"};
  // HDMI has its own short list of codes; codes 1 to 4 are translated to the CEA codes of the same
  // timings, and 0 is a filler.
  constexpr u8 kCodesOfHdmi[] = {0, 95, 94, 93, 98};
  constexpr u32 kMonitor = 1, kTelevision = 2;
  const u32 number = static_cast<u32>(type);
  // The type is used as an index into kNames below, so it must be checked first.
  if (number >= std::size(kNames)) {
    LOG_DISPLAY_ID("delegate: wrong timing code type <%d>", number);
    return;
  }
  const auto monitors = standard_monitor_timings();
  TimingRecord record{};
  // DMT codes start at 1, so code 1 is entry 0. Code 0 and codes behind the end leave the record
  // zeroed.
  if (type == Type::dmt && code && code <= monitors.size()) record = timing_record(monitors[code - 1]);
  if (type == Type::cea) record = television_timing(code);
  if (type == Type::hdmi && code < std::size(kCodesOfHdmi)) record = television_timing(kCodesOfHdmi[code]);
  const bool is_dmt = type == Type::dmt;
  // HDMI timings are marked as CEA like the television timings they were translated to.
  const auto timing = PYXAVVideoTimingElement::initWithData(
      record, {.standard_type = is_dmt ? kMonitor : kTelevision,
               .standard = is_dmt ? TimingOrigin::Standard::dmt : TimingOrigin::Standard::cea});
  if (!timing) return;
  const bool is_first = ++sink_.data.display_id_timings == 1 && section.product_type();
  // The first timing gets 4000 - 1, which equals kFirstTimingScore, so no separate case is needed.
  timing->setPreferred(is_first, kLaterTimingScore - sink_.data.display_id_timings);
  LOG_DISPLAY_ID("Adding <%s:%d> code based timing for %d x %d @ %d%s", kNames[number], code,
                 timing->active(0), timing->active(1), timing->preciseSyncRate(1) >> 16,
                 timing->isInterlaced() ? "i" : "p");
  sink_.addElement(timing);
}

void SinkDelegate::parserDidParseTimingFormula(const Section& section, u32 width, u32 height, u32 rate,
                                               bool is_preferred, bool is_fractional, u32 formula) {
  constexpr u32 kKnownFormulas = 3;
  // The rate gets 16 fractional bits; a fractional rate is also multiplied by 1000/1001. The low
  // bits of the product are zero, so | 500 adds 500 and rounds to nearest: 60 gives 3,928,232, or
  // about 59.94 Hz. The product needs 64 bits from 66 Hz on.
  const u32 exact = static_cast<u32>(is_fractional ? (u64{rate} * 65'536'000 | 500) / 1001 : u64{rate} << 16);
  // Formulas 0 to 2 map to the Blanking values 1 to 3; anything higher counts as nonstandard.
  const auto blanking = formula < kKnownFormulas ? static_cast<Blanking>(formula + 1) : Blanking::nonstandard;
  const auto timing = PYXAVVideoTimingElement::initWithFormula(
      width, height, exact, TimingOrigin::Source::formula, TimingOrigin::Standard::cvt, blanking);
  // This counts the timing even if no element could be made, so a later timing can't become the
  // first then. The old value is kept, which is why the score below starts from 3999 and not 4000.
  const u32 before = sink_.data.display_id_timings++;
  if (!timing) return;
  const bool is_first = before == 0 && section.product_type();
  timing->setPreferred(is_preferred || is_first, is_first ? kFirstTimingScore : kFirstTimingScore - before);
  add("calculated", timing);
}

void SinkDelegate::parserDidParseProductIdentificationDataBlock(const Section& section,
                                                                const DisplayID::Product& product) {
  constexpr u8 kWithoutLetters = 0x20;
  ZLKDictionary* const to = sink_.attributes.product_display_id.get();
  PYXAV::setDictionaryNumber(to, "ProductID", product.code);
  // Before version 2.0 the three vendor bytes are letters, which the last argument tells
  // setManufacturerID.
  setManufacturerID(*to, product.vendor, section.version() < kWithoutLetters);
  // A serial number of 0 means that none is given, so the key is left out.
  if (product.serial) PYXAV::setDictionaryNumber(to, "SerialNumber", product.serial);
  if (product.model_year) {
    PYXAV::setDictionaryNumber(to, "ModelYear", product.model_year);
  } else {
    PYXAV::setDictionaryNumber(to, "WeekOfManufacture", product.week);
    PYXAV::setDictionaryNumber(to, "YearOfManufacture", product.year);
  }
  // Only a pointer is passed on, so the name must end with a zero byte.
  if (product.name[0]) PYXAV::setDictionaryString(to, "ProductName", product.name.data());
}

void SinkDelegate::parserDidParseDisplayParametersDataBlock(u32 width, u32 height) {
  sink_.data.native_width = width;
  sink_.data.native_height = height;
  // True if exactly one of the two is 0. If both are 0, the size is simply not given and nothing
  // is logged.
  if (!width != !height)
    LOG_DISPLAY_ID(
        "delegate: display parameters block native pixel count specification %d x %d is incomplete", width,
        height);
}

void SinkDelegate::parserDidParseContainerIDDataBlock(std::span<const u8, 16> uuid) {
  const auto text = uuid_string(uuid);
  sink_.attributes.publishObject("DisplayContainerID", text);
  LOG_DISPLAY_ID("delegate: parsed ContainerID: %s", text->getCStringNoCopy());
}

void SinkDelegate::parserDidParseTiledDisplayTopologyDataBlock(const Block& block,
                                                               const DisplayID::Tile& tile) {
  constexpr u8 kFirstVersion = 18;
  constexpr u32 kFillsDisplay = 2;
  const auto pair = [](const DisplayID::Tile::AxisValues& its) {
    return SinkTopology::AxisValues{its.across, its.down};
  };
  LOG_DISPLAY_ID(
      "delegate: tiled topology %s: enclosure %d bezels %d (%u %u %u %u) behaviour %u/%u "
      "tiles %ux%u at %u,%u size %ux%u vendor %02x-%02x-%02x product 0x%04x serial %u",
      block.tag() == kFirstVersion ? "v1" : "v2", tile.has_single_enclosure, tile.has_bezels, tile.bezels[0],
      tile.bezels[1], tile.bezels[2], tile.bezels[3], tile.behaviour_of_several, tile.behaviour_of_one,
      tile.tiles.across, tile.tiles.down, tile.location.across, tile.location.down, tile.size.across,
      tile.size.down, tile.vendor[0], tile.vendor[1], tile.vendor[2], tile.product, tile.serial);
  SinkTopology& topology = sink_.topology;
  // Other flags of the topology are kept, while tile_flags is replaced as a whole.
  topology.flags |= SinkTopology::kTiled;
  topology.tile_flags = (tile.has_single_enclosure ? SinkTopology::kSingleEnclosure : 0u) |
                        (tile.has_bezels ? SinkTopology::kHasBezels : 0u) |
                        (tile.behaviour_of_one == kFillsDisplay ? SinkTopology::kFillsDisplayAlone : 0u);
  topology.bezels = tile.bezels;
  topology.tile_size = pair(tile.size);
  topology.tiles = pair(tile.tiles);
  // All tiles are taken to be equally large: two tiles of 2560 x 2880 side by side make 5120 x
  // 2880.
  topology.size = {tile.size.across * tile.tiles.across, tile.size.down * tile.tiles.down};
  topology.location = pair(tile.location);
  // The first byte ends up lowest, so 01-02-03 becomes 0x030201.
  topology.vendor = tile.vendor[0] | tile.vendor[1] << 8 | tile.vendor[2] << 16;
  topology.product = static_cast<u16>(tile.product);
  topology.serial = tile.serial;
  // A complete native size from the display parameters takes precedence. If either side is
  // missing, both are replaced, so that they belong together.
  if (sink_.data.native_width && sink_.data.native_height) return;
  LOG_DISPLAY_ID("using tile topology data to compute native pixel dimensions");
  sink_.data.native_width = topology.size.across;
  sink_.data.native_height = topology.size.down;
}

// The block has the content of an EDID extension for televisions, without its header.
void SinkDelegate::parserDidParseCTADataBlock(const Block& block) {
  // An EDID extension has 128 bytes; without the 4 of its header and 1 for the checksum, 123 are
  // left for the content.
  constexpr u32 kHeaderSize = 4, kMaxSize = 123;
  if (block.length() > kMaxSize) {
    LOG_DISPLAY_ID("no support for CTA data block size > 123");
    return;
  }
  // The third byte tells where the data blocks end, counted from the start of the extension: 20
  // bytes of content fill bytes 4 to 23 and give 24. The rest of the array is zeroed.
  std::array<u8, EdidBlock::extent> extension{0x02, 0x03, static_cast<u8>(block.length() + kHeaderSize)};
  std::ranges::copy(block.bytes.subspan(3), extension.begin() + kHeaderSize);
  processEDIDCEA(sink_, extension);
}

// The block must have at least six bytes, three of header and three of vendor, because subspan(6)
// is undefined for less. With exactly six the payload is empty.
void SinkDelegate::parserDidParseVendorSpecificDataBlock(const Block& block) {
  const auto vendor = block.vendor();
  const auto payload = block.bytes.subspan(6);
  LOG_DISPLAY_ID("Adding VSDB tag=%d revision=%d for %02x-%02x-%02x", block.tag(), block.revision(),
                 vendor[0], vendor[1], vendor[2]);
  sink_.addElement(make<PYXAVVSDBElement>(vendor, block.tag(), block.revision(),
                                          ZLKData::withBytes(std::as_bytes(payload))));
}

// The arrival of the block is itself the sign of support, so both flags are set whatever the
// numbers are. The values keep their 16 fractional bits: 1.5 is stored as 0x18000.
void SinkDelegate::parserDidParseBacklight(const DisplayID::Backlight& backlight) {
  ZLKDictionary* const to = sink_.attributes.display.get();
  PYXAV::setDictionaryBoolean(to, "SupportsVelkoDynamicEDRSDPType1", true);
  PYXAV::setDictionaryBoolean(to, "SupportsBacklightControl", true);
  const struct {
    const char* key;
    u32 value;
  } numbers[] = {{"BacklightLuminanceMin", backlight.min_luminance},
                 {"BacklightLuminanceMax", backlight.max_luminance},
                 {"BacklightDimmingFactorMin", backlight.min_dimming},
                 {"BacklightDimmingFactorMax", backlight.max_dimming},
                 {"ContrastFactorMin", backlight.min_contrast},
                 {"ContrastFactorMax", backlight.max_contrast}};
  for (const auto& [key, value] : numbers) PYXAV::setDictionaryNumber(to, key, value);
}
