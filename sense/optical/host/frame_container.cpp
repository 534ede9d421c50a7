#include "sense/optical/host/frame_container.h"

#include <algorithm>

#include "common/writer.h"
#include "kernel/crash.h"
#include "sense/optical/reports.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/timebase.h"

namespace {
#pragma pack(push, 1)
struct ContainerHeader {
  u8 report;
  u32 number;
  u8 one = 1;
  u64 time;
  u8 sections;
};
#pragma pack(pop)
static_assert(sizeof(ContainerHeader) == 15);

u8 container[1665];

struct ContainerSize {
  u8 report;
  u16 bytes;
};
constexpr ContainerSize kContainerSizes[] = {{0x50, 271},  {0x51, 373},  {0x52, 433},
                                             {0x53, 553},  {0x54, 613},  {0x55, 673},
                                             {0x56, 1367}, {0x57, 1521}, {0x58, 1665}};

// Returns the smallest report with enough room.
ContainerSize smallest_container_for(std::size_t bytes) {
  const auto found = std::ranges::lower_bound(kContainerSizes, bytes, {}, &ContainerSize::bytes);
  if (found == std::end(kContainerSizes)) KSQ_abort("[optical]: HAL container too large!");
  return *found;
}
}  // namespace

bool optical_is_container_size(std::size_t bytes) {
  return std::ranges::find(kContainerSizes, bytes, &ContainerSize::bytes) != std::end(kContainerSizes);
}

void optical_send_frame_container(u32 wakes_host, std::span<const SectionView> sections) {
  static u32 number;
  Writer writer(container);
  writer.skip(sizeof(ContainerHeader));
  for (const SectionView& section : sections) {
    FrameSection head = section.head;
    head.length = section.size;
    writer.write(head);
    writer.write(section.records, section.size);
  }
  const auto [report, bytes] = smallest_container_for(writer.used());
  std::fill(container + writer.used(), container + bytes, u8{0});
  const ContainerHeader head{.report = report,
                             .number = number++,
                             .time = current_sensing_time(),
                             .sections = static_cast<u8>(sections.size())};
  std::memcpy(container, &head, sizeof head);
  optical_iface_send_wake(container, bytes);
  if (wakes_host) comm_wake_host(kOptical);
}
