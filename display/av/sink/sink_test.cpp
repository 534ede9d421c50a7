#include "display/av/sink/sink.h"

#include <gtest/gtest.h>

#include "display/av/edid/edid.h"
#include "display/av/native/display.h"

namespace {
using Timing = PYXAVVideoTimingElement;

struct Sink : testing::Test, NativeDisplay {
  Ref<PYXAVVideoColorElement> add_colour(const ColourRecord& record, u32 standard = 1) {
    const auto colour = PYXAVVideoColorElement::createColorElement(record, standard);
    sink.colours.push_back(colour);
    sink.addElement(colour);
    return colour;
  }
  Ref<Timing> add_timing(const Ref<Timing>& timing) {
    sink.timings.push_back(timing);
    sink.addElement(timing);
    return timing;
  }
  void describe(std::span<const u8> edid) {
    memories[0x50].assign(edid.begin(), edid.end());
    sink.resetElements();
    sink.enumerateElements();
    sink.visitElements();
  }
  u32 colours(auto fits) const {
    return static_cast<u32>(
        std::ranges::count_if(sink.colours, [&](const auto& colour) { return fits(colour->colorData()); }));
  }
};

TEST_F(Sink, AddsEqualElementsOnce) {
  const auto timing = Timing::initWithCEAShortID(16, false);
  sink.addElement(timing);
  sink.addElement(Timing::initWithCEAShortID(16, false));
  sink.addElement(Timing::initWithCEAShortID(16, true));
  EXPECT_EQ(sink.all.size(), 2u);
  EXPECT_EQ(timing->id(), 1u);
}

TEST_F(Sink, AssumesStandardTimingsIfTheDisplayReportsNone) {
  describe({});
  EXPECT_TRUE(timing(720, 480, 60));
  EXPECT_TRUE(timing(1280, 720, 50));
  // The sink also adds this timing, but marks it as only assumed. `timing` ignores timings with this mark.
  EXPECT_FALSE(timing(1920, 1080, 60));
  EXPECT_EQ(sink.channel_layouts.size(), 1u);
  EXPECT_FALSE(sink.audio_formats.empty());

  transport = kAvVga;
  describe({});
  EXPECT_TRUE(timing(1024, 768, 60));
  for (const auto& element : sink.timings) EXPECT_LE(element->pixelClock(), 165'000'000u);
  EXPECT_EQ(colours([](const ColourRecord& colour) { return colour.encoding != kEncodingRgb; }), 0u);
}

TEST_F(Sink, OmitsColourModesThatTheDisplayDoesNotSupport) {
  describe(built_in_edid(false));
  EXPECT_GT(sink.colours.size(), 4u);
  for (const auto& colour : sink.colours) {
    const ColourRecord& its = colour->colorData();
    if (colour->is_virtual()) continue;
    EXPECT_EQ(its.transfer_function, kSdr);  // the display supports no other one
    EXPECT_TRUE(its.encoding == kEncodingRgb ? its.colorimetry > 8 : its.colorimetry < 8 && its.range == 1);
    const bool is_deep = its.encoding == kEncoding422 || its.encoding == kEncoding422DisplayPort;
    EXPECT_TRUE(is_deep || its.depth < 12);
  }
  EXPECT_EQ(sink.channel_layouts.size(), 1u);
}

TEST_F(Sink, RanksTimingsBySimilarityToThePreferredOne) {
  const auto preferred = Timing::initWithCEAShortID(16, true);
  preferred->setPreferred(true, 5);
  add_timing(preferred);
  const auto same_size = add_timing(Timing::initWithCEAShortID(31, false)),
             other = add_timing(Timing::initWithFormula(1280, 1024, 75 << 16, Timing::Source::established,
                                                        Timing::Standard::dmt, Blanking::normal));
  sink.processElements();
  EXPECT_GT(preferred->score(), same_size->score());
  EXPECT_GT(same_size->score(), other->score());
  EXPECT_TRUE(same_size->isPromoted());
  EXPECT_FALSE(other->isPromoted());
  EXPECT_EQ(other->score(), 98u + 75);
}

TEST_F(Sink, RanksInterlacedTimingsBelowProgressiveOnes) {
  add_timing(Timing::initWithCEAShortID(4, true));
  const auto progressive = add_timing(Timing::initWithCEAShortID(16, false)),
             interlaced = add_timing(Timing::initWithCEAShortID(5, false));
  sink.processElements();
  // The score includes the visible pixels per second, in millions.
  EXPECT_EQ(interlaced->score(), progressive->score() - 62);
}

TEST_F(Sink, PrefersTheFirstTimingThatTheDisplayReports) {
  const auto assumed = Timing::initWithCEAShortID(16, true), real = Timing::initWithCEAShortID(4, true);
  assumed->set_virtual(true);
  add_timing(assumed);
  add_timing(real);
  sink.processElements();
  EXPECT_TRUE(real->isPreferred());
}

TEST_F(Sink, Offers20BitAudioOnlyTogetherWith24BitAudio) {
  for (const bool has_large : {false, true}) {
    sink.clearElements();
    for (const u32 size : {16, 20, 24})
      if (size != 24 || has_large)
        sink.audio_formats.push_back(PYXAVAudioElement::createAudioElement(
            {.format = kAvLinearPcm, .channels = 8, .sample_size = size, .sample_rate = 48'000}, 0, 0,
            false));
    sink.processElements();
    EXPECT_EQ(sink.audio_formats.size(), has_large ? 3u : 1u);
    EXPECT_EQ(sink.audio_formats[0]->channel_layouts()->getCount(), 1u);
  }
}

TEST_F(Sink, RemovesModesThatTheLinkDoesNotSupport) {
  sink.data.sink_type = kAvHdmi;
  const auto small = add_timing(Timing::initWithFormula(1024, 768, 60 << 16, Timing::Source::established,
                                                        Timing::Standard::dmt, Blanking::normal)),
             large = add_timing(Timing::initWithCEAShortID(97, true));
  const auto full = add_colour({.depth = 8}), limited = add_colour({.depth = 8, .range = 1}, 2),
             halved = add_colour({.depth = 8, .encoding = kEncoding420, .range = 1}, 2),
             deep = add_colour({.depth = 16});
  large->setValidPixelEncoding(kEncoding420, true);
  validate = [](LinkRecord& link) {
    if (link.video.colour.depth == 10) link.video.flags = VideoLinkData::kCompressed;
    return link.video.colour.depth > 12 ? IoStatus::unsupported : IoStatus::ok;
  };
  sink.validateElements();
  const auto has = [](const Timing& timing, const PYXAVVideoColorElement& colour) {
    return timing.colorModes().containsObject(colour);
  };
  EXPECT_TRUE(has(*small, *full));
  // Only television timings such as `large` can have a limited colour range.
  EXPECT_FALSE(has(*small, *limited));
  EXPECT_FALSE(has(*small, *halved));
  EXPECT_TRUE(has(*large, *limited));
  EXPECT_TRUE(has(*large, *halved));
  EXPECT_EQ(sink.colours.size(), 3u);
  EXPECT_FALSE(has(*large, *deep));
  EXPECT_TRUE(large->unsafeColorElementIDs().containsObject(ZLKNumber(full->id())));
  EXPECT_FALSE(large->unsafeColorElementIDs().containsObject(ZLKNumber(halved->id())));
  EXPECT_EQ(small->unsafeColorElementIDs().getCount(), 0u);
}

TEST_F(Sink, KeepsTheMoreDetailedOfEquivalentTimings) {
  const auto code = Timing::initWithCEAShortID(16, true);
  const auto described = Timing::initWithData(code->timingData(), {.source = Timing::Source::descriptor});
  described->setPreferred(true, 1);
  const auto colours = ZLKArray::create(), more = ZLKArray::create();
  const auto first = PYXAVVideoColorElement::createColorElement({.depth = 8}, 1),
             second = PYXAVVideoColorElement::createColorElement({.depth = 10}, 1);
  colours->setObject(first);
  more->setObject(first);
  more->setObject(second);
  described->setColorModes(*more);
  code->setColorModes(*colours);
  add_timing(described);
  add_timing(code);
  sink.copyFilteredVideoTimingElements();
  ASSERT_EQ(sink.timings.size(), 1u);
  EXPECT_EQ(sink.timings[0].get(), code.get());
  EXPECT_EQ(code->colorModes().getCount(), 2u);
  EXPECT_TRUE(code->isPreferred());  // taken over from `described`
  EXPECT_EQ(sink.copyCombinedElements()->getCount(), 1u);

  sink.clearElements();
  described->setColorModes(*more);
  code->setColorModes(*colours);
  sink.timings = {described, code};
  // The link rejects the timing `code` with any colour mode, so `code` can't take over the second colour mode of
  // `described`.
  validate = [](LinkRecord&) { return IoStatus::unsupported; };
  sink.copyFilteredVideoTimingElements();
  EXPECT_EQ(sink.timings.size(), 2u);
}

TEST_F(Sink, SupportsFewerInfoFramesThroughAnHdmiAdapter) {
  constexpr u64 kHdr = info_frame_id(0x87, 26), kHdmi = info_frame_id(0x81, 5, 0x03'0C00),
                kDolby = info_frame_id(0x81, 24, 0x03'0C00), kVideo = info_frame_id(0x82);
  const struct {
    u32 transport, port;
    std::array<bool, 4> supported;
  } cases[] = {{kAvHdmi, kAvHdmi, {true, true, true, true}},
               {kAvDisplayPort, kAvDisplayPort, {true, true, true, true}},
               {kAvDisplayPort, kAvHdmi, {false, true, false, true}},
               {kAvDisplayPort, kAvDvi, {}},
               {kAvMipi, kAvMipi, {}}};
  for (const auto& each : cases) {
    transport = each.transport;
    sink.data.port_type = each.port;
    EXPECT_EQ((std::array{sink.isInfoFrameSupported(kHdr), sink.isInfoFrameSupported(kHdmi),
                          sink.isInfoFrameSupported(kDolby), sink.isInfoFrameSupported(kVideo)}),
              each.supported);
  }
}
}  // namespace
