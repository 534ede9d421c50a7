#include "display/av/interface/link_data.h"

#include <gtest/gtest.h>

namespace {
constexpr u32 kHertz = 1 << 16;
using Axis = LinkDataPerDirection::TimingAxisField;

const TimingRecord kHd{.axes = {TimingAxis{.total = 1650, .active = 1280},
                                TimingAxis{.total = 750, .active = 720, .rate = 60 * kHertz}},
                       .pixel_clock = 74'250'000};

TEST(LinkDataPerDirection, DownstreamLinkCopiesItsMissingTimingFromUpstream) {
  LinkDataPerDirection links;
  const auto timing = PYXAVVideoTimingElement::initWithData(kHd);
  EXPECT_EQ(links.setTimingElement(timing.get(), kAvUpstream), IoStatus::ok);
  EXPECT_EQ(links.setTimingElement(nullptr, kAvUpstream), IoStatus::bad_argument);
  const auto deep = PYXAVVideoColorElement::createColorElement({.depth = 12}, 1);
  EXPECT_EQ(links.setColorElement(deep.get(), kAvDownstream), IoStatus::ok);
  EXPECT_EQ(links.copy_unset_fields_from_upstream(kAvDownstream), LinkDataPerDirection::kTiming);
  EXPECT_EQ(links.copy_unset_fields_from_upstream(kAvDownstream), 0);
  EXPECT_EQ(links.get(Axis::active, 0, kAvDownstream), 1280u);
  EXPECT_EQ(links.get(LinkDataPerDirection::ColourField::depth, kAvDownstream), 12u);
  EXPECT_EQ(links.get(LinkDataPerDirection::ColourField::depth, kAvUpstream), 0u);
}

TEST(LinkDataPerDirection, UpstreamAndDownstreamLinksHaveSeparateTimings) {
  LinkDataPerDirection links;
  TimingRecord smaller = kHd;
  smaller.axes[0].active = 640;
  const auto timing = PYXAVVideoTimingElement::initWithData(kHd);
  timing->setDownstream(PYXAVVideoTimingElement::initWithData(smaller));
  links.set_flag(VideoLinkData::kCompressed, true, kAvIntermediate);
  EXPECT_EQ(links.setTimingElement(timing.get(), kAvAllDirections), IoStatus::ok);
  EXPECT_EQ(links.get(Axis::active, 0, kAvUpstream), 1280u);
  EXPECT_EQ(links.get(Axis::active, 0, kAvDownstream), 640u);
  EXPECT_EQ(links.specified_fields(kAvIntermediate), 0u);
  EXPECT_EQ(links.record(kAvIntermediate).video.flags, 0);
}

TEST(LinkDataPerDirection, CalculatesThePixelClockFromSizeAndRefreshRate) {
  LinkDataPerDirection links;
  const auto set = [&](Axis field, u32 axis, u32 value) { links.set(field, axis, value, kAvUpstream); };
  const auto& timing = links.record(kAvUpstream).video.timing;
  for (const auto& [field, across, down] : {std::tuple{Axis::active, 1280u, 720u},
                                            {Axis::front_porch, 110u, 5u},
                                            {Axis::sync_width, 40u, 5u},
                                            {Axis::back_porch, 220u, 20u}}) {
    set(field, 0, across);
    set(field, 1, down);
  }
  EXPECT_EQ(timing.axes[0].total, 1650u);
  set(Axis::rate, 1, 60 * kHertz);
  EXPECT_EQ(timing.pixel_clock, 74'250'000u);
  EXPECT_EQ(timing.axes[0].rate, 45 * kHertz);
  set(Axis::rate, 0, 90 * kHertz);
  EXPECT_EQ(timing.axes[1].rate, 120 * kHertz);
  links.set(Axis::total, 2, 7, kAvUpstream);  // the axis is invalid, so the call has no effect
  links.set(Axis::total, 0, 7, kAvAllDirections);
  EXPECT_EQ(timing.axes[0].total, 1650u);
}
}  // namespace
