// Reports the wrist's movement during each frame, if the host requests it.
#include <algorithm>

#include "sense/accelerometer/reports.h"
#include "sense/optical/reports.h"
#include "sense/optical/settings.h"

void accel_report_sample(const accel_sample& sample, const Packet& message) {
  if (!optical_settings.enables[kMotionSamples]) return;
  static u16 number;
  struct [[gnu::packed]] {
    u8 report = 0x41;
    u16 number;
    u8 tag;
    accel_sample sample;
    HubPacketHeader header;
    std::byte payload[22];
  } report{
      .number = number++, .tag = optical_settings.report_tag, .sample = sample, .header = {}, .payload = {}};
  static_assert(sizeof report == 73);
  report.header.size = static_cast<u32>(message.payload.size());
  report.header.version = PacketVersion::hub;
  report.header.type = message.type;
  report.header.sequence = message.sequence;
  report.header.time = message.time;
  std::copy_n(message.payload.begin(), std::min(message.payload.size(), sizeof report.payload),
              report.payload);
  optical_iface_send(&report, sizeof report);
}

void accel_report_motion(const accel_motion& motion, const AccelVarianceWindow& window) {
  if (!optical_settings.enables[kMotionStatistics]) return;
  static u16 number;
  const struct [[gnu::packed]] {
    u8 report = 0x42;
    u64 time;
    u16 number;
    u8 tag, is_new;
    u32 samples, magnitudes;
    s32 variances[3];
  } report{.time = motion.time,
           .number = number++,
           .tag = optical_settings.report_tag,
           .is_new = window.is_new,
           .samples = window.samples,
           .magnitudes = window.magnitudes,
           .variances = {motion.axes[0], motion.axes[1], motion.axes[2]}};
  static_assert(sizeof report == 33);
  optical_iface_send(&report, sizeof report);
}
