// Parses the extended data blocks of an EDID. The type in the header of such a block only says that the actual type is
// in the first byte of its data.
#include <cmath>

#include "display/av/base/dictionary.h"
#include "display/av/edid/cea/blocks.h"

namespace {
using cea::Data;

void parse_video_capability(PYXAVSink& sink, Data data) {
  SINK_DETAIL(sink, kAvSinkElements, "processEDIDCEA3",
              "Processing CEA v3 Video Capability Data Block (VCDB)");
  SinkDescription& its = sink.data;
  // data[0] is the extended tag, here and in the other readers, so the content starts at data[1].
  // A value of 0x6A sets only the RGB flag of the two and gives 2 for all three scan fields.
  its.selects_ycc_range = data[1] & 0x80;
  its.selects_rgb_range = data[1] & 0x40;
  its.scan_it = data[1] >> 4 & 3;
  its.base.scan = data[1] >> 2 & 3;
  its.cea.scan = data[1] & 3;
}

void parse_vendor_video(PYXAVSink& sink, Data data) {
  // The table in parse_extended_block() requires four bytes, so the three bytes of the identifier
  // exist after the tag. The data behind them may be empty.
  const Data vendor = data.subspan(1);
  SINK_DETAIL(
      sink, kAvSinkElements, "processEDIDCEA3",
      "Processing CEA v3 Vendor-Specific Video Data Block (VSVDB). IEEE OUI=%02X-%02X-%02X, length=%d",
      vendor[2], vendor[1], vendor[0], static_cast<int>(data.size()));
  if (cea::vendor_id(vendor) != cea::kDolbyVendorId) {
    SINK_DETAIL(sink, kAvSinkElements, "processEDIDCEA3", "Ignoring VSVDB with unknown OUI %02X-%02X-%02X",
                vendor[2], vendor[1], vendor[0]);
    return;
  }
  cea::parse_dolby_vision(sink, vendor.subspan(3));
  // Every version that parses successfully adds at least one encoding. If there are none, no
  // usable block has been read, and the key is not published.
  if (sink.data.dolby.encodings)
    PYXAV::setDictionaryBoolean(sink.attributes.display.get(), "DolbyVisionSupports2160p60Hz",
                                sink.data.dolby.supports_2160p60);
}

void parse_colorimetry(PYXAVSink& sink, Data data) {
  // The index is the number of the bit in data[1]. For example, 0xC0 selects the last two entries,
  // kBt2020Ycc and kBt2020Rgb.
  constexpr u32 kOfBits[] = {kXvYcc601, kXvYcc709,          kSYcc601,   kAdobeYcc601,
                             kAdobeRgb, kBt2020ConstantYcc, kBt2020Ycc, kBt2020Rgb};
  SINK_DETAIL(sink, kAvSinkElements, "processEDIDCEA3", "Processing CEA v3 Colorimetry Data Block. length=%u",
              static_cast<u32>(data.size()));
  u32& colorimetries = sink.data.cea.colorimetries;
  for (u32 i = 0; i < std::size(kOfBits); ++i) {
    if (!(data[1] >> i & 1)) continue;
    // These two are logged but not recorded, so they cannot be chosen from the mask later.
    if (kOfBits[i] == kXvYcc601 || kOfBits[i] == kXvYcc709)
      SINK_DETAIL(sink, kAvSinkElements, "processEDIDCEA3", "ignoring %s capability (not supported)",
                  PYXAV::colorimetry_name(kOfBits[i]));
    else
      colorimetries |= 1u << kOfBits[i];
  }
  const struct {
    const char* key;
    u32 colorimetry;
  } wide[] = {{"SupportsBT2020RGB", kBt2020Rgb},
              {"SupportsBT2020YCC", kBt2020Ycc},
              {"SupportsBT2020cYCC", kBt2020ConstantYcc}};
  // The shift binds more tightly than the `&`, so the published number is the bit of the
  // colorimetry itself or 0, not 1 or 0. All three keys are written even if the display supports
  // none of them.
  for (const auto& [key, colorimetry] : wide)
    PYXAV::setDictionaryNumber(sink.attributes.display.get(), key, colorimetries & 1u << colorimetry);
}

// Reads luminances. They are coded logarithmically: 50 nits x 2^(value / 32).
void parse_luminances(PYXAVSink& sink, Data data) {
  constexpr double kMin = 50, kSteps = 32, kOne = 1 << 16;
  SinkDescription& its = sink.data;
  const auto luminances = ZLKDictionary::create();
  // The luminances are optional. A missing byte reads as zero, which means that the value is not
  // given.
  const auto byte = [&](u32 at) { return at < data.size() ? data[at] : u8{0}; };
  const auto read = [&](const char* key, u8 value, u32& to) {
    // Leaves the recorded value as it is and publishes no key.
    if (!value) return;
    // A value of 96 gives 50 x 2^3 = 400 nits, stored with 16 fractional bits as 26,214,400.
    to = static_cast<u32>(kMin * std::exp2(value / kSteps) * kOne + 0.5);
    PYXAV::setDictionaryNumber(luminances.get(), key, to);
  };
  read("Max", byte(3), its.max_luminance);
  read("MaxFrameAverage", byte(4), its.max_average_luminance);
  // The minimum is relative to the maximum, max x (value / 255)² / 100, so the maximum must be
  // read first. With 400 nits and a value of 128, the square is 16512 / 65536, and the result is
  // 66048, or about 1.01 nits. `value` has 64 bits because the product with the maximum would
  // overflow 32.
  if (const u64 value = byte(5); value && its.max_luminance) {
    constexpr u32 kHundredth = 100;
    its.min_luminance =
        static_cast<u32>(((its.max_luminance * ((value * value << 16) / (255 * 255))) >> 16) / kHundredth);
    PYXAV::setDictionaryNumber(luminances.get(), "Min", its.min_luminance);
  }
  // Without this check, a block with no luminances would publish an empty dictionary.
  if (luminances->getCount()) sink.attributes.display->setObject("Luminance", luminances);
}

void parse_hdr(PYXAVSink& sink, Data data) {
  SINK_DETAIL(sink, kAvSinkElements, "processEDIDCEA3",
              "Processing CEA v3 HDR Static Metadata Data Block. length=%u", static_cast<u32>(data.size()));
  // Checked before anything is recorded, so HDR is not offered on a link that cannot send the info
  // frame for it.
  if (!sink.isInfoFrameSupported(kDynamicRangeInfoFrameId)) {
    SINK_DETAIL(sink, kAvSinkElements, "processEDIDCEA3", "DRM InfoFrame Not Supported.");
    return;
  }
  ZLKDictionary* const to = sink.attributes.display.get();
  const u32 transfer_functions = data[1] & 0x0F;
  // The description collects the functions of all blocks, while the attributes below show those of
  // this block only.
  sink.data.cea.transfer_functions |= transfer_functions;
  PYXAV::setDictionaryBoolean(to, "SupportsHDRGammaEOTF", has_bit(transfer_functions, kHdrGamma));
  PYXAV::setDictionaryBoolean(to, "SupportsPQEOTF", has_bit(transfer_functions, kPq));
  PYXAV::setDictionaryBoolean(to, "SupportsHLGEOTF", has_bit(transfer_functions, kHlg));
  if (!transfer_functions) SINK_LOG(sink, kAvWarning, "processEDIDCEA3", "No supported EOTF advertised");
  if (data[2] & 1) {
    sink.hdr_static_metadata_types->setObject(ZLKString::withCStringNoCopy("CEA-861:Type1"));
    PYXAV::setDictionaryBoolean(to, "SupportsHDRStaticMetadataType1", true);
  }
  parse_luminances(sink, data);
}

// Used by both kinds of 4:2:0 block, since either one shows that the display accepts this
// encoding, at least with 8 bits.
void allow_ycbcr420(SinkDescription& data) {
  data.cea.encodings |= bit_mask({kEncoding420});
  data.cea.depths_420 |= bit_mask({kDepth8});
}

void parse_vendor_audio(PYXAVSink& sink, Data data) {
  const Data vendor = data.subspan(1);
  SINK_DETAIL(
      sink, kAvSinkElements, "processEDIDCEA3",
      "Processing CEA v3 Vendor-Specific Audio Data Block (VSADB). IEEE OUI=%02X-%02X-%02X, length=%d",
      vendor[2], vendor[1], vendor[0], static_cast<int>(data.size()));
  if (cea::vendor_id(vendor) != cea::kDolbyVendorId) {
    SINK_DETAIL(sink, kAvSinkElements, "processEDIDCEA3", "Ignoring VSADB with unknown OUI %02X-%02X-%02X",
                vendor[2], vendor[1], vendor[0]);
    return;
  }
  const Data its = vendor.subspan(3);
  // The identifier alone satisfies the minimum of four bytes in the table, so the two bytes read
  // below need their own check. A complete block has at least 1 + 3 + 2 = 6 bytes.
  if (its.size() < 2) {
    SINK_LOG(sink, kAvError, "processEDIDCEA3", "Invalid size %d for VSADB block",
             static_cast<int>(its.size()));
    return;
  }
  const struct {
    const char* key;
    u32 bit;
  } outputs[] = {{"AudioDolbyPropertiesOutputConfigCenter", 4},
                 {"AudioDolbyPropertiesOutputConfigSurround", 5},
                 {"AudioDolbyPropertiesOutputConfigHeight", 6},
                 {"AudioDolbyPropertiesHeadphone", 7}};
  ZLKDictionary* const to = sink.attributes.audio_processing.get();
  PYXAV::setDictionaryNumber(to, "AudioDolbyPropertiesVersion", its[0] & 7);
  // Publishes 0 or 1 for each output. If its[0] is 0x91, the version is 1, and the center and
  // headphone bits are set.
  for (const auto& [key, bit] : outputs) PYXAV::setDictionaryNumber(to, key, its[0] >> bit & 1);
  constexpr u32 kRate = 48'000, kChannelCount = 8;
  // The block gives no rate or channel count for this format, so the element uses the fixed ones.
  if (its[1] & 1)
    sink.addElement(
        PYXAVAudioElement::createCompressedAudioElement(kAvAtmosMat21, kRate, kChannelCount, false));
}
}  // namespace

void cea::parse_extended_block(PYXAVSink& sink, Data data, Ycbcr420Timings& ycbcr420) {
  enum Tag : u8 {
    kVideoCapability = 0,
    kVendorVideo = 1,
    kColorimetry = 5,
    kHdrStaticMetadata = 6,
    kYcbcr420Video = 14,
    kYcbcr420Map = 15,
    kVendorAudio = 17,
  };
  if (data.empty()) return;
  const u8 tag = data[0];
  SINK_DETAIL(sink, kAvSinkElements, "processEDIDCEA3", "Processing CEA v3 Extended Tag %u. length=%u", tag,
              static_cast<u32>(data.size()));
  // The readers access their first bytes without checks and rely on `min`: parse_hdr() reads
  // data[2] and so needs three bytes. A new reader needs a minimum that covers every byte it reads
  // unconditionally.
  constexpr struct {
    u8 tag;
    u8 min;  // smallest size in bytes, with the tag
    void (*read)(PYXAVSink& sink, Data data);
  } kReaders[] = {{kVideoCapability, 2, parse_video_capability},
                  {kVendorVideo, 4, parse_vendor_video},
                  {kColorimetry, 3, parse_colorimetry},
                  {kHdrStaticMetadata, 3, parse_hdr},
                  {kVendorAudio, 4, parse_vendor_audio}};
  for (const auto& reader : kReaders)
    if (reader.tag == tag) {
      // A block that is too short is dropped here. The return applies to it too, so it is not
      // reported below as an unsupported tag.
      if (data.size() >= reader.min) reader.read(sink, data);
      return;
    }
  // The two 4:2:0 blocks are not in the table because they need more than the sink and the data:
  // one passes a flag on, the other fills `ycbcr420`.
  if (tag == kYcbcr420Video) {
    allow_ycbcr420(sink.data);
    processEDIDCEA3Video(sink, data.subspan(1), true);
    return;
  }
  if (tag == kYcbcr420Map) {
    SINK_DETAIL(sink, kAvSinkElements, "processEDIDCEA3",
                "Processing CEA v3 YCbCr 4:2:0 Capability Map Data Block (Y420CMDB)");
    allow_ycbcr420(sink.data);
    // Stores a view and not a copy, so the bytes of the EDID must outlive `ycbcr420`. If the block
    // has only its tag, the map is empty; `is_known` tells this case, in which all timings support
    // 4:2:0, from the absence of a map. A second map replaces the first.
    ycbcr420 = {true, data.subspan(1)};
    return;
  }
  SINK_LOG(sink, kAvWarning, "processEDIDCEA3", "ignoring unsupported CEA data block with extended tag %u",
           tag);
}
