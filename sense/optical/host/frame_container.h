// The format in which the host receives optical frames and can send them back: consecutive sections, each with a head
// and as many records as the frame contains. Each generation adds its own sections to the common ones.
#pragma once
#include <algorithm>
#include <array>
#include <span>

#include "common/reader.h"
#include "sense/optical/frame.h"

struct SectionView {
  const FrameSection& head;
  const void* records;
  u32 size;  // in bytes
};
void optical_send_frame_container(u32 wakes_host, std::span<const SectionView> sections);
bool optical_is_container_size(std::size_t bytes);  // returns whether a report with a frame has this size

template <u32 samples, u32 motions>
std::array<SectionView, 4> common_sections(const OpticalFrameData<samples, motions>& frame) {
  constexpr u32 kHeadSize = offsetof(FrameSampleCodes<samples>, codes), kCodeSize = sizeof(u16);
  return {
      {{frame.sample_section, frame.sample, frame.sample_section.count * u32{sizeof frame.sample[0]}},
       {frame.motion_section, frame.motion, frame.motion_section.count * u32{sizeof frame.motion[0]}},
       {frame.context_section, &frame.context, sizeof frame.context},
       {frame.sample_code_section, &frame.sample_codes, kHeadSize + frame.sample_codes.count * kCodeSize}}};
}

// Calls read(head, records) for each section. Returns a bit for each section type, or 0 if the container is invalid.
template <typename Function>
u32 read_container(std::span<const u8> container, Function read) {
  constexpr u32 kHead = 15;  // size of the container's own head, which ends with the number of sections
  Reader reader(std::as_bytes(container));
  const auto head = reader.read_bytes(kHead);
  if (reader.failed()) return 0;
  u32 kinds = 0;
  for (u32 sections = static_cast<u8>(head.back()); sections; --sections) {
    const auto section = reader.read<FrameSection>();
    const auto records = reader.read_bytes(section.length);
    if (reader.failed() || section.kind > kFrameContextSection || !read(section, Reader(records))) return 0;
    kinds |= 1u << section.kind;
  }
  return kinds;
}

template <typename Record, std::size_t n>
bool read_records(Reader& records, const FrameSection& head, Record (&to)[n]) {
  if (head.count > n) return false;
  for (u32 i = 0; i < head.count; ++i) to[i] = records.read<Record>();
  return !records.failed();
}

template <u32 samples>
bool read_sample_codes(Reader& records, FrameSampleCodes<samples>& to) {
  to.zero = records.read<u8>();
  to.one = records.read<u8>();
  to.requests = records.read<u64>();
  to.count = records.read<u8>();
  if (records.failed() || to.count > samples) return false;
  std::ranges::fill(to.codes, kNoSampleCode);
  for (u32 i = 0; i < to.count; ++i) to.codes[i] = records.read<u16>();
  return !records.failed();
}

template <u32 samples, u32 motions>
bool read_common_section(const FrameSection& head, Reader records,
                         OpticalFrameData<samples, motions>& frame) {
  switch (head.kind) {
    case kSampleSection: frame.sample_section = head; return read_records(records, head, frame.sample);
    case kMotionSection: frame.motion_section = head; return read_records(records, head, frame.motion);
    case kFrameContextSection:
      frame.context_section = head;
      frame.context = records.read<FrameContext>();
      return head.count == 1 && !records.failed();
    case kFirstGenerationSampleCodeSection:
    case kSecondGenerationSampleCodeSection:
      frame.sample_code_section = head;
      return read_sample_codes(records, frame.sample_codes);
    default: return false;
  }
}
