#include "sense/touch/raw/glass/resting_images.h"

namespace {
template <typename Record>
auto image_sums(Record& record, RawImageIndex image) {
  return image == kChannelImage ? std::span(&record.channel_sums[0], kChannelCount)
                                : std::span(&record.sums[image][0], kMaxNodes);
}
}  // namespace

u8 GlassBaseline::add_initial_frame(const RawFrame& frame) {
  u8 added = 0;
  const auto add_together = [&](std::initializer_list<RawImageIndex> images) {
    for (const RawImageIndex image : images)
      if (!frame.has_image(image) || has_baseline(image)) return;
    for (const RawImageIndex image : images) {
      add(frame, image);
      added = static_cast<u8>(added | 1 << image);
    }
  };
  add_together({kReference, kSignal});
  add_together({kSecondReference, kSecondSignal});
  add_together({kChannelImage});
  return added;
}

void GlassBaseline::add(const RawFrame& frame, RawImageIndex image) {
  const std::span sum = image_sums(record, image);
  if (record.frames[image]++ == 0) std::ranges::fill(sum, 0);
  for (std::size_t i = 0; i < sum.size(); ++i)
    sum[i] = static_cast<s32>(frame.images[image][i] + static_cast<float>(sum[i]));
  record.start_times[image] = record.last_times[image] = frame.header.time;
}

NodeImage GlassBaseline::difference_from_baseline(const RawFrame& frame, RawImageIndex image) const {
  NodeImage changes{};
  if (!frame.has_image(image) || !has_baseline(image)) return changes;
  const std::span sum = image_sums(record, image);
  for (std::size_t i = 0; i < sum.size(); ++i)
    changes[i] =
        frame.images[image][i] - static_cast<float>(sum[i] / GlassBaselineRecord::kInitialFrameCount);
  return changes;
}
