#include "sense/touch/raw/device/image_area.h"

#include <algorithm>
#include <cstring>

#include "common/reader.h"
#include "sense/touch/device/settings.h"
#include "sense/touch/raw/device/state.h"

constinit const u8 kImageAreaLayout[64] = {
    9, 1, 0, 1, 0, 0,  6, 0, 1, 1, 1, 0, 0,  6, 0, 1, 2, 2, 0, 0,  6, 0, 1, 4, 8, 0, 0,  6, 0, 1, 12, 8,
    0, 0, 6, 0, 1, 20, 8, 0, 0, 6, 0, 1, 28, 8, 0, 0, 6, 0, 1, 36, 8, 0, 0, 6, 0, 1, 44, 2, 0, 0, 6,  0};

namespace {
enum ImageKind : u8 {
  kChannelImageKind = 2,
  kPositionImageKind = 4,
  kTouchForceImageKind = 5,
  kImageKindCount = 9
};
enum ImageSetting : u8 { kProcessed = 1 << 2, kSnapshot = 1 << 6 };

ImageArea area;

std::span<u8> image_area_of(u32 kind) {
  constexpr u32 kUnit = 12, kRecord = 7;
  const u8* const record = kImageAreaLayout + 1 + kind * kRecord;
  return std::span(area).subspan(record[1] * kUnit, record[2] * kUnit);
}

template <typename T>
void write_image(u32 kind, const T& values) {
  const auto bytes = std::as_bytes(std::span(values));
  const auto place = image_area_of(kind);
  std::memcpy(place.data(), bytes.data(), std::min(place.size(), bytes.size()));
}

void write_images(std::span<const u8> packet) {
  constexpr u8 kDropped = kImageKindCount;
  constexpr u8 kRemapped[kImageKindCount] = {kDropped, kDropped, 2, 4, 4, 5, 4, 5, kDropped};
  Reader reader(std::as_bytes(packet));
  for (u32 left = reader.read<RawFrameHeader>().images; left; --left) {
    const auto image = reader.read<RawImageHeader>();
    const auto values = reader.read_bytes(image.count * sizeof(s16));
    if (reader.failed()) return;
    if (image.kind >= kImageKindCount) continue;
    const u8 kind = touch_settings.remap == 1 ? kRemapped[image.kind] : image.kind;
    if (kind != kDropped) write_image(kind, values);
  }
}

// The records of the image processing. They do not fit into one report, so they are distributed over eight frames.
struct ImageProcessingSnapshot {
  static constexpr u32 kPartSize = 334, kPartCount = 8;

  u8 bytes[388 + sizeof(DriftRecord) + sizeof(GlassBaselineRecord) + sizeof(PressGainState) + 192 + 388];
  u8 phase = 0, cycle = 0;

  void store_records() {
    const GlassImages& images = touch_state.images;
    u8* end = bytes;
    const auto add = [&](const auto& record) {
      std::memcpy(end, &record, sizeof record);
      end += sizeof record;
    };
    add(images.model.state);
    add(images.drift.record);
    add(images.resting.record);
    add(images.model.press);
    add(images.model.output);
    add(images.model.residuals);
  }

  void write_next_part() {
    if (phase == 0) store_records();
    auto rest = std::span<const u8>(bytes).subspan(phase * kPartSize);
    for (const u32 kind : {0, 1, 3, 6, 7, 8}) {
      auto place = image_area_of(kind);
      if (kind == 0) {
        place[0] = cycle;
        place[1] = phase;
        place = place.subspan(2);
      }
      const std::size_t size = std::min(place.size(), rest.size());
      std::copy_n(rest.begin(), size, place.begin());
      rest = rest.subspan(size);
    }
    phase = static_cast<u8>((phase + 1) % kPartCount);
    cycle = static_cast<u8>(cycle + (phase == 0));
  }
} snapshot;
static_assert(sizeof snapshot.bytes == 2344);
}  // namespace

const ImageArea& tulvo_frame_area_fill(std::span<const u8> packet) {
  area = {};
  const GlassImages& images = touch_state.images;
  if (touch_settings.image & kProcessed) {
    write_image(kPositionImageKind, images.position);
    write_image(kTouchForceImageKind, images.force);
    s16 channels[kChannelCount];
    for (u32 i = 0; i < kChannelCount; ++i)
      channels[i] =
          static_cast<s16>(images.resting.record.channel_sums[i] / GlassBaselineRecord::kInitialFrameCount);
    write_image(kChannelImageKind, channels);
  } else {
    write_images(packet);
  }
  if (touch_settings.image & kSnapshot) snapshot.write_next_part();
  return area;
}
