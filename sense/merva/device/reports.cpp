#include "sense/merva/device/reports.h"

#include <cstring>

#include "sense/merva/device/counters.h"
#include "sense/merva/sensor/exposure.h"
#include "sense/merva/settings.h"
#include "sense/platform/devices.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/links/mbox_tl.h"
#include "sense/platform/timebase.h"

u16 merva_frame_number;

bool merva_hold_active() {
  constexpr u32 kReleasedPin = 87;
  u8 is_released = 1;
  return always_on_pins.get_level(kReleasedPin, &is_released) == KSQ_ST_OK && !is_released;
}

merva_report_header merva_header(MervaReport report, u16 sequence, u32 length) {
  return {.report = report,
          .sequence = sequence,
          .length = static_cast<u16>(length - sizeof(merva_report_header)),
          .time = timebase_now_32k(),
          .is_held = merva_hold_active(),
          .exposure_profile = merva_exposure.profile,
          .tag = merva_settings.report_tag};
}

bool merva_send(const void* report, u32 length, u32 flags) {
  if (!comm_iface_send(kMerva, report, length, flags)) return true;
  merva_increment_counter(kMervaFailedReports);
  return false;
}

void merva_detent_send(s16 steps, u32 duration) {
  const MervaDetentMessage message{.time = microseconds_now(), .duration = duration, .steps = steps};
  const bool has_failed =
      mbox_tl_send_hst_cmd(kDetentInterface, kMervaDetentCommand, std::as_bytes(std::span(&message, 1)));
  merva_increment_counter(has_failed ? kMervaFailedDetents : kMervaSentDetents);
}

void merva_report_detent(s16 steps, u32 duration) {
  static u16 sequence;
  const MervaDetentReport report{
      .sequence = ++sequence, .time = microseconds_now(), .steps = steps, .duration = duration};
  merva_send(&report, sizeof report, kSendNotification);
}

static MervaOrientationReport orientation;
void merva_orientation_update(s8 steps, u16 milliseconds) {
  orientation.steps = steps;
  orientation.duration = milliseconds;
}
void merva_orientation_report_send() {
  orientation.time = timebase_now_32k();
  ++merva_statistics.orientations;
  merva_send(&orientation, sizeof orientation, kSendEvent);
}

// Collects records until their report is full.
namespace {
template <typename Report, MervaReport number>
struct RecordCollector {
  Report report;
  u32 records;
  u16 sequence;

  void add(const typename Report::Record& record) {
    report.records[records++] = record;
    if (records < Report::kRecordCount) return;
    report.header = merva_header(number, sequence++, sizeof report);
    merva_send(&report, sizeof report, kSendInBulk);
    records = 0;
  }
};
RecordCollector<MervaAngleReport, kMervaAngles> angles;
RecordCollector<MervaSensorImageReport, kMervaImages> images;
}  // namespace

void merva_angle_record(u16 angle, u16 rate, u16 exposure) {
  if (merva_settings.reports_angles) angles.add({static_cast<u8>(rate), exposure, angle, merva_frame_number});
}

void merva_record_image(const merva_frame& frame, u16 exposure) {
  MervaSensorImageReport::Record record{
      .exposure = exposure, .frame = merva_frame_number, .rate = frame.rate};
  std::memcpy(record.reference, frame.reference, sizeof record.reference);
  std::memcpy(record.signal, frame.signal, sizeof record.signal);
  images.add(record);
}

void merva_discard_angles() { angles.records = 0; }
void merva_discard_images() { images.records = 0; }
void merva_reset_report_records() {
  angles.records = images.records = 0;
  angles.sequence = images.sequence = 0;
}
