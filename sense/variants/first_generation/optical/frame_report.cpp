#include "sense/variants/first_generation/optical/frame_report.h"

#include <algorithm>

#include "common/writer.h"
#include "kernel/host/crashlog.h"
#include "kernel/time/timer.h"
#include "sense/optical/reports.h"
#include "sense/platform/interfaces/hid_device.h"

namespace {
#pragma pack(push, 1)
struct ContainerHead {
  u8 report;
  u32 number;
  u8 one = 1;
  u64 time;
  u8 sections = 6;
};
#pragma pack(pop)
static_assert(sizeof(ContainerHead) == 15);

u8 container[1665];

void add_section(Writer& writer, FrameSection head, const void* records, u32 size, u32 before = 0) {
  head.length = size + before;
  writer.write(head);
  writer.write(records, size + before);
}

// The smallest report that has room for so many bytes.
struct Size {
  u8 report;
  u16 bytes;
};
Size size_for(std::size_t bytes) {
  constexpr Size kSizes[] = {{0x50, 271}, {0x51, 373},  {0x52, 433},  {0x53, 553}, {0x54, 613},
                             {0x55, 673}, {0x56, 1367}, {0x57, 1521}, {0x58, 1665}};
  const auto found = std::ranges::lower_bound(kSizes, bytes, {}, &Size::bytes);
  if (found == std::end(kSizes)) KSQ_abort("[optical]: HAL container too large!");
  return *found;
}
}  // namespace

void optical_hal_report_send(u32 wake, const OpticalFrame* frame) {
  static u32 number;
  std::ranges::fill(container, u8{0});
  Writer writer(container);
  writer.skip(sizeof(ContainerHead));
  const auto add = [&](const FrameSection& head, const auto& records, u32 size) {
    add_section(writer, head, &records, head.count * size);
  };
  add(frame->sample_section, frame->sample, sizeof frame->sample[0]);
  add(frame->motion_section, frame->motion, sizeof frame->motion[0]);
  add(frame->context_section, frame->context, sizeof frame->context);
  constexpr u32 kKeyHead = offsetof(decltype(frame->keys), codes);
  FrameSection keys = frame->key_section;
  keys.count = frame->keys.count;
  add_section(writer, keys, &frame->keys, keys.count * u32{sizeof frame->keys.codes[0]}, kKeyHead);
  add(frame->temperature_section, frame->temperature, sizeof frame->temperature);
  add(frame->power_section, frame->power, sizeof frame->power);

  const auto [report, bytes] = size_for(writer.used());
  const ContainerHead head{.report = report, .number = number++, .time = _ksq_timebase_now()};
  std::memcpy(container, &head, sizeof head);
  optical_iface_send_wake(container, bytes);
  if (wake) comm_wake_host(kOptical);
}
