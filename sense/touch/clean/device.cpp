// The touch device of the clean glass. Most of the host's requests are also forwarded to the touch controller; some are
// answered by the controller alone.
#include "sense/touch/device/device.h"

#include <algorithm>
#include <cstring>

#include "kernel/crash.h"
#include "sense/touch/clean/state.h"
#include "sense/touch/contacts/contact_report.h"
#include "sense/touch/device/controller.h"
#include "sense/touch/device/kind.h"
#include "sense/touch/device/setting_requests.h"
#include "sense/touch/device/traces.h"
#include "sense/touch/device/zembla.h"

namespace {
struct {
  u8 calibration[16];
  u8 sensors[113];  // the number of property records, followed by the records
} glass;
u8 capture_state;

void check_sensor_size() {
  constexpr u8 kMaxRecords = 16, kRecord = 7, kSize = 1;
  if (glass.sensors[0] > kMaxRecords)
    KSQ_abort("Tulvo properties received from QXLB are not compatible with CVL");
  for (u32 i = 0; i < glass.sensors[0]; ++i) {
    const u8* const record = glass.sensors + 1 + i * kRecord;
    if (record[0] != kSize) continue;
    if (record[2] == kCleanGlassRowCount && record[5] == kCleanGlassColumnCount) return;
    KSQ_abort("Tulvo sensor size incorrect. Expected %i x %i, got %i x %i", kCleanGlassRowCount,
              kCleanGlassColumnCount, record[2], record[5]);
  }
}

template <typename T>
bool store_answer(const ControllerRequest& request, T& record) {
  if (request.data.size() != sizeof record) return false;
  std::memcpy(static_cast<void*>(&record), request.data.data(), sizeof record);
  return true;
}

u8 first_sensors[29];  // the first part of glass.sensors, which is all that the host requests
TouchKindAnswer read_estimated_touch_kind() {
  return touch_kind_answer(touch_state.contacts().screening.estimate);
}

constexpr HidRequest kRequestTable[] = {
    {0x2B, reads<read_position_override>(), writes<stage_position_override>()},
    {0x95, reads<read_estimated_touch_kind>()},
    {0xD0, reads(first_sensors)},
    {0xD9, reads(glass.calibration)},
    {0xDE, reads(touch_state.geometry)},
};
IoStatus stage_image_remap(std::span<const u8> data) {
  const NumberedSettingRequest remap = parse_numbered_setting_request(data);
  if (!remap.has_number(NumberedSettingRequest::kImageRemapSetting)) return IoStatus::ok;
  return stage_setting<&PendingSettings::remap>(remap.value);
}
constexpr HidRequest kRequestTableSharedWithController[] = {
    {0x42, {}, writes<stage_setting<&PendingSettings::image>>()},
    {0x62, {}, writes<stage_image_remap>()},
    {0x70, reads(touch_settings.rate.rate), writes<stage_rate_class>()},
    {0x71, reads(touch_settings.mode.option), writes<stage_mode_field<u8, &ModeRecord::option>>()},
    {0x75, reads(tulvo_trace_select), writes(tulvo_trace_select)},
    {0x90, {}, writes<stage_setting<&PendingSettings::processing>>()},
    {0x9A, reads(touch_state.memory.record.contacts.screening.options),
     writes(touch_state.memory.record.contacts.screening.options)},
    {0x9D, reads<swipe_start_edge>(), writes<stage_swipe_start_edge>()},
    {0xA8, {}, writes<stage_mode_field<u8, &ModeRecord::hold>>()},
    {0xAC, reads(touch_settings.forwarding), writes<stage_setting<&PendingSettings::forwarding>>()},
    {0xBF, reads<touch_mode_words>(), writes<stage_touch_mode_words>()},
    {0xC8, reads(touch_settings.changes), writes<stage_report_reasons>()},
};
constexpr HidRequests kRequestsSharedWithController{kRequestTableSharedWithController};

// The host records touches and plays them back. For that, it reads and writes, in several pieces, the record from which
// the firmware calculates contacts.
constexpr u8 kContactStateBlobId = 2, kContactStateBlobKind = 0x12;
std::span<u8> contact_state_bytes() {
  return {reinterpret_cast<u8*>(&touch_state.memory.record), sizeof touch_state.memory.record};
}
void send_contact_state() {
  constexpr u16 kPiece = 265;
  const LockGuard guard(touch_state_lock);  // the touch thread may be in the middle of a frame
  for (u16 offset = 0; offset < contact_state_bytes().size(); offset += kPiece) {
    u8 piece[sizeof offset + kPiece];
    const auto part = contact_state_bytes().subspan(
        offset, std::min<std::size_t>(kPiece, contact_state_bytes().size() - offset));
    std::memcpy(piece, &offset, sizeof offset);
    std::ranges::copy(part, piece + sizeof offset);
    tulvo_report_blob_chunk(kContactStateBlobId, kContactStateBlobKind,
                            std::span(piece).first(sizeof offset + part.size()));
  }
}

// Returns false if the request need not be passed on to the controller.
bool restore_state(std::span<const u8> data, IoStatus& status) {
  constexpr u8 kLastBlob = 6, kTouchModeBlob = 4, kNoBlob = 3;
  constexpr std::size_t kHead = 6;
  status = IoStatus::error;
  if (data.size() < kHead || data[3] > kLastBlob) return false;
  const auto content = data.subspan(kHead);
  const std::size_t offset = data[4] | data[5] << 8u;
  if (data[3] == kContactStateBlobId) {
    if (data[2] != kContactStateBlobKind || offset + content.size() > contact_state_bytes().size())
      return false;
    const LockGuard guard(touch_state_lock);
    std::ranges::copy(content, contact_state_bytes().begin() + static_cast<std::ptrdiff_t>(offset));
    repair_touch_record(touch_state.memory.record);
  } else if (data[3] == kTouchModeBlob) {
    ModeRecord mode;
    if (content.size() < sizeof mode) return false;
    std::memcpy(&mode, content.data(), sizeof mode);
    return tulvo_stage_mode_record(mode);
  } else if (data[3] != kNoBlob) {
    return true;
  }
  status = IoStatus::ok;
  return false;
}

// Prepares a recorded report that the host sends back to the controller for a replay. The controller only accepts its
// own reports, so the contacts that the firmware has added are removed. Returns false if the data is shorter than its
// header says.
bool remove_contacts(HidHeader& header, std::span<u8> data) {
  FrameReportHeader report;
  if (data.size() < sizeof report) return false;
  std::memcpy(&report, data.data(), sizeof report);
  const u32 contacts = u32{report.contacts} * report.contact_size;
  if (data.size() < sizeof report + report.image_size + contacts) return false;
  data[offsetof(FrameReportHeader, contacts)] = 0;
  header.length = static_cast<u16>(header.length - contacts);
  return true;
}

u32 handle_capture_command(std::span<u8> message, u32 length) {
  enum Command : u8 {
    kStopCapture = 0,
    kStartCapture = 1,
    kSendStateThenStream = 2,
    kStreamWithoutState = 3,
    kReplayReport = 0x43,
    kReplayFrame = 0x45,
    kRestoreState = 0x54
  };
  HidHeader header = hid_header(message);
  const auto data = message.subspan(sizeof header + 1, header.length - 1u);
  const auto finish = [&](IoStatus status) { return finish_answer(message, header, status); };
  if (data.empty()) return finish(IoStatus::bad_argument);
  const u8 command = data[0];
  IoStatus status = IoStatus::ok;
  if (command == kStopCapture) {
    const LockGuard guard(touch_state_lock);
    touch_state.tulvo_geometry_init();
    // Requests the default mode, and thereby cancels a requested mode that the touch thread has not applied yet. The
    // thread cannot apply that mode at this moment, because it needs the lock that this function holds.
    staged.mode.set({});
  }
  if (command >= kStartCapture && command <= kStreamWithoutState && capture_state)
    return finish(IoStatus::error);
  if (command == kSendStateThenStream) send_contact_state();
  if (command == kRestoreState && !restore_state(data, status)) return finish(status);
  if (command > kStreamWithoutState && command != kReplayReport && command != kReplayFrame &&
      command != kRestoreState)
    return finish(IoStatus::ok);
  if (command == kReplayFrame && !remove_contacts(header, data)) return finish(IoStatus::bad_argument);
  std::memcpy(message.data(), &header, sizeof header);
  tulvo_ctl_request(message, length);
  header = hid_header(message);
  const bool is_replay = command == kReplayReport || command == kReplayFrame;
  if (header.status != IoStatus::ok) return finish(is_replay ? header.status : IoStatus::error);
  if (command <= kStreamWithoutState) capture_state = std::min<u8>(command, 2);
  return finish(IoStatus::ok);
}

u32 handle_request_outside_table(std::span<u8> message, u32 length) {
  constexpr u8 kCapture = 0xA7, kRate = 0x70;
  const HidHeader header = hid_header(message);
  const auto report = message.subspan(sizeof header, header.length);
  if (report[0] == kRate && header.type == kHidSet && report.size() == 2 && !is_rate_class(report[1]))
    // An unknown rate has no effect, so the controller need not receive it.
    return finish_answer(message, header, IoStatus::ok);
  if (report[0] != kCapture) return handle_shared_request(kRequestsSharedWithController, message, length);
  if (header.type == kHidSet) return handle_capture_command(message, length);
  static constexpr HidRequest kRow[] = {{kCapture, reads(capture_state)}};
  return answer_hid_request({kRow}, message, length);
}

constexpr hid_prop kProperties[] = {{hid_prop::report, 0xA7, "reset"},
                                    {hid_prop::value, kLinkSwitchPropertyId, "cs"}};
}  // namespace

constinit const TouchThreadConfig kTouchThread;
constinit const hid_device kTouchDevice{
    .requests = {.rows = kRequestTable, .otherwise = handle_request_outside_table},
    .reports = kTouchReportDescriptor,
    .more = kProperties,
    .set_value = tulvo_cmd_set_enable,
    .get_value = tulvo_cmd_get_enable,
    .trigger = tulvo_start};

static constinit SaturatingCounter statistics_of_touches[18], statistics_of_link[35];
std::span<SaturatingCounter> touch_statistics() { return statistics_of_touches; }
std::span<SaturatingCounter> link_statistics() { return statistics_of_link; }

bool initialise_glass() {
  static ControllerRequest request;  // too large for the stack
  reset_settings();
  if (!request.get(0xDE) || !store_answer(request, touch_state.geometry)) touch_state.geometry = {};
  if (!request.get(0xD9) || !store_answer(request, glass.calibration) || !request.get(0xD0)) return false;
  std::ranges::fill(glass.sensors, u8{0});
  std::copy_n(request.data.begin(), std::min(request.data.size(), sizeof glass.sensors), glass.sensors);
  check_sensor_size();
  std::copy_n(glass.sensors, sizeof first_sensors, first_sensors);
  touch_state.tulvo_geometry_init();
  capture_state = tulvo_trace_select = 0;
  return true;
}

void on_mode_changed(const ModeRecord&) {
  const TouchMode mode = touch_mode_of(touch_settings.mode);
  if (mode == TouchMode::gestures) touch_latch.is_armed = 1;
  trace(kTouchModeTrace, touch_latch);
  if (mode != TouchMode::contacts) tulvo_tracks_reset(touch_state.contacts());
}
void on_settings_changed() {}
void run_jobs_requested_by_host() {}
