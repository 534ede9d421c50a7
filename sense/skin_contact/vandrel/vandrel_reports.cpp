#include <algorithm>
#include <cstring>

#include "common/numeric.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/skin_contact/vandrel/vandrel.h"

namespace {
#pragma pack(push, 1)
template <u8 number, u32 size>
struct DiagnosticReport {
  u8 id = number;
  u32 kind;
  u16 sequence;
  u64 time;
  u8 tag;
  u16 length;
};
struct ShortReport : DiagnosticReport<0x91, 16> {
  u8 data[16];
};
struct ChunkReport : DiagnosticReport<0x90, 512> {
  u16 offset, size;
  u8 data[512];
};
static_assert(sizeof(ShortReport) == 34 && sizeof(ChunkReport) == 534);

struct MotionReport {
  u8 id = 0x96;
  u16 sequence;
  u8 tag;
  u32 motion;
  s32 means[3];
};
static_assert(sizeof(MotionReport) == 20);
#pragma pack(pop)

template <typename Report>
u32 send(u32 kind, u64 time, const u8* data, u32 length, u32 offset) {
  static u16 sequence;
  Report report{};
  report.kind = kind;
  report.sequence = sequence++;
  report.time = time;
  report.tag = vandrel_settings.report_tag;
  report.length = static_cast<u16>(length);
  const u32 size = std::min<u32>(length - offset, sizeof report.data);
  if constexpr (requires { report.offset; }) {
    report.offset = static_cast<u16>(offset);
    report.size = static_cast<u16>(size);
  }
  std::memcpy(report.data, data + offset, size);
  return vandrel_report_send(&report, sizeof report);
}
}  // namespace

u32 vandrel_report_send(const void* report, u32 length) {
  const u8 id = *static_cast<const u8*>(report);
  const bool is_plain = vandrel_mode() == kVandrelMeasures || id == 0x90 || id == 0x91;
  return comm_iface_send(kVandrel, report, length, is_plain ? kSendPlain : kSendWithWake);
}

u32 vandrel_diag_send(u32 kind, u64 time, const void* data, u32 length) {
  const u8* const bytes = static_cast<const u8*>(data);
  if (length <= sizeof ShortReport::data) return send<ShortReport>(kind, time, bytes, length, 0);
  u32 result = 0;
  for (u32 offset = 0; offset < length; offset += sizeof ChunkReport::data)
    result = send<ChunkReport>(kind, time, bytes, length, offset);
  return result;
}

void vandrel_report_motion(const WristRest& rest) {
  static u16 sequence;
  MotionReport report{.sequence = sequence++,
                      .tag = vandrel_settings.report_tag,
                      .motion = float_to_uq_sat(24, rest.motion())};
  for (u32 i = 0; i < 3; ++i) report.means[i] = float_to_q_sat(16, rest.mean(i));
  vandrel_report_send(&report, sizeof report);
}
