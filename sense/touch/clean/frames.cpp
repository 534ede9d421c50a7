#include "sense/touch/clean/frames.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "common/writer.h"
#include "sense/platform/interfaces/probes.h"
#include "sense/touch/clean/frame_kernel.h"
#include "sense/touch/clean/state.h"
#include "sense/touch/contacts/contact_report.h"
#include "sense/touch/device/controller.h"
#include "sense/touch/device/kind.h"
#include "sense/touch/device/log.h"
#include "sense/touch/device/traces.h"
#include "sense/touch/screening/activity.h"

CleanTouchState touch_state;
TouchLatch touch_latch;

namespace {
constexpr u32 kMostContacts = kTracks - 1;

template <s16 least_density>
constexpr ContactRules kRules{
    .least_peak = 84,
    .least_edge_peak = 60,
    .score = nullptr,
    .is_settled =
        [](const TouchTrack& track) {
          constexpr s16 kFaint = 11;
          return !track.threshold_dropped && track.density >= least_density && track.strength > kFaint;
        },
    .is_fading =
        [](const TouchTrack& track) {
          constexpr s16 kThin = 59;
          return track.density <= kThin && track.strength < track.previous_strength;
        },
};
constexpr s16 kDensity = 56, kWideDensity = 102;

// Faint frames are better left alone, strong ones would drive the network out of its range.
void clean(s16 (&nodes)[kCleanNodes]) {
  constexpr s16 kFaintest = 30;
  constexpr float kUsual = 500, kMostGain = 5, kUnit = 1024;
  const s16 largest = *std::ranges::max_element(nodes);
  if (largest < kFaintest) return;
  const float gain = largest > kUsual ? 1 : std::min(kUsual / largest, kMostGain);
  static FramePlane input, output;
  for (s32 i = 0; i < static_cast<s32>(kCleanNodes); ++i)
    input[kCleanRows - 1 - i / kCleanColumns][i % kCleanColumns] = gain * nodes[i] / kUnit;
  constexpr s32 kLargeGlass = 500;
  cyclid_kernel_0_entry(input, kFrameKernelWeights[touch_state.geometry.row.value < kLargeGlass], output);
  for (s32 i = 0; i < static_cast<s32>(kCleanNodes); ++i) {
    const float value = output[kCleanRows - 1 - i / kCleanColumns][i % kCleanColumns] / gain * kUnit;
    nodes[i] = static_cast<s16>(std::clamp(value, -32768.0f, 32767.0f));
  }
}

void find_touches(const CleanFrame& frame, TouchMode mode) {
  auto& [geometry, grid, memory, screening, large_object] = touch_state;
  TouchContacts& contacts = touch_state.contacts();
  const bool is_wide = frame.flags & CleanFrame::kWide;
  watch_activity(frame.time, frame.scans, frame.value, contacts.screening);
  begin_frame(frame.time, memory.record.timing, contacts);
  static TouchFrame images;  // too large for the stack
  images.signal = image_of(grid, frame.position);
  images.reference = image_of(grid, frame.force);
  const ScreeningFrame screened{.grid = grid,
                                .timing = memory.record.timing,
                                .figures = figures_of(grid, images.signal),
                                .is_touch_active = false,
                                .frames_until_large = 1,
                                .is_wide = is_wide,
                                .is_held = touch_settings.mode.hold != 0,
                                .is_released = true,
                                .swipe_side = touch_settings.rate.swipe_side};
  large_object = {};
  if (mode != TouchMode::gestures) large_object = screen_large_object(screened, images.signal, contacts);
  const bool hides_contacts = large_object.hides_contacts || mode != TouchMode::contacts;
  if (!hides_contacts)
    tulvo_signal_kernel(grid, is_wide ? kRules<kWideDensity> : kRules<kDensity>, images, memory);
  screening.screen_contacts(screened, hides_contacts, contacts);
  for (TouchTrack& track : contacts.live_tracks()) {
    if (frame.flags & CleanFrame::kDropsContacts && track.status >= ContactStatus::first_finger &&
        track.status <= ContactStatus::wide)
      track.status = ContactStatus::unused;
    if (touch_settings.position.is_on && is_present(track)) track.position = touch_settings.position.position;
  }
}

bool tulvo_any_contact_active(TouchContacts& contacts) {
  return std::ranges::any_of(contacts.live_tracks(), is_present);
}

struct {
  ReportGate gate;
  bool is_forced = false;
} reports;

void update_latch(const CleanFrame& frame) {
  if (!(frame.flags & CleanFrame::kUpdatesLatch)) return;
  auto& [is_armed, was_told, is_there] = touch_latch;
  is_there = (touch_state.contacts().flags & kLargeObject) != 0;
  const bool is_gone = !is_there && is_armed && was_told;
  if (is_gone && !tulvo_any_contact_active(touch_state.contacts())) reports.is_forced = true;
  if (is_gone || (was_told == is_there && is_armed)) is_armed = 0;
}

// True: the report goes out, without the large object.
bool tulvo_touch_latch_check(bool has_large_object) {
  if (!touch_latch.is_armed) return false;
  const bool is_known = !touch_latch.is_there || touch_latch.was_told;
  if (is_known || has_large_object) return !is_known;
  touch_latch.is_armed = 0;
  return false;
}

u8 write_contacts(Writer& writer) {
  TouchContacts& contacts = touch_state.contacts();
  u8 count = 0;
  for (TouchTrack& track : contacts.live_tracks()) {
    if (contacts.screening.removed_tracks >> track.id & 1) track.host_value = 0;
    if (!is_present(track)) continue;
    constexpr u8 kEndingGesture = 8;
    ReportedContact contact = reported_contact(touch_state.grid, track);
    contact.last_words[2] = track.host_value;
    contact.last_words[3] = track.flags;
    if (track.screening.gesture == kEndingGesture)
      contact.contact_class = static_cast<u8>(ContactClass::now_released);
    writer.write(contact);
    ++count;
  }
  if (count || !((contacts.flags | contacts.previous_flags) & kLargeObject)) return count;
  writer.write(reported_large_object(touch_state.grid, touch_state.large_object, contacts.flags,
                                     contacts.previous_flags));
  return 1;
}

// A packet of the controller's own, which waits for the contacts of its frame.
struct {
  u8 bytes[sizeof(FrameReportHeader) + 272 + kMostContacts * sizeof(ReportedContact)];
  u32 size = 0;  // 0: none waits
  u32 time = 0;
} stored;

void send(std::span<u8> report, u8 contacts, u32 flags) {
  FrameReportHeader header;
  std::memcpy(&header, report.data(), sizeof header);
  header.contacts = contacts;
  header.flags = touch_state.contacts().flags;
  const bool is_latched = tulvo_touch_latch_check(header.flags & kLargeObject);
  if (is_latched) header.flags = static_cast<u16>(header.flags & ~kLargeObject);
  const bool is_news = reports.gate.is_news(header.flags, contacts, touch_settings.changes);
  if (!touch_latch.is_armed) touch_latch.was_told = header.flags & kLargeObject;
  if (!is_news && !is_latched && !std::exchange(reports.is_forced, false)) return;
  reports.is_forced = false;
  reports.gate.has_sent(header.flags);
  std::memcpy(report.data(), &header, sizeof header);
  tulvo_iface_xfer(report.data(), static_cast<u32>(report.size()), flags);
}

// Returns the number of contacts.
u8 report_contacts(const CleanFrame& frame, u32 flags) {
  constexpr u32 kReportFlags = 1;
  if (touch_settings.forwarding & kImages) {
    if (!stored.size || stored.time != frame.time) return 0;
    Writer writer(std::span(stored.bytes).subspan(std::exchange(stored.size, 0)));
    const std::size_t size = sizeof stored.bytes - writer.left();
    const u8 count = write_contacts(writer);
    stored.bytes[0] = kFrameReport;
    send(std::span(stored.bytes).first(size + writer.used()), count, kReportFlags);
    return count;
  }
  u8 bytes[sizeof(FrameReportHeader) + kMostContacts * sizeof(ReportedContact)];
  Writer writer(bytes);
  writer.write(FrameReportHeader{.frame_number = frame.number,
                                 .time = frame.time,
                                 .frame_flags = 0,
                                 .image_setting = 0,
                                 .flags = 0,
                                 .activity = frame.scans});
  const u8 count = write_contacts(writer);
  send(std::span(bytes).first(writer.used()), count, flags);
  return count;
}

void send_traces(TouchMode mode) {
  const ScreeningRecord& record = touch_state.contacts().screening;
  const auto percent = [](float value) { return static_cast<u8>(static_cast<s32>(value * 100)); };
  const u8 estimates[] = {static_cast<u8>(record.estimate.chosen),
                          percent(record.estimate.confidence),
                          percent(record.estimate.probabilities[0]),
                          percent(record.estimate.probabilities[1]),
                          percent(record.estimate.probabilities[2]),
                          static_cast<u8>(record.activity),
                          u8{touch_settings.mode.hold != 0},
                          touch_settings.rate.rate,
                          static_cast<u8>(tulvo_hold_release_age() / 1'000'000)};
  trace(kEstimateTrace, estimates, 1);
  constexpr u32 kAllStages = 0x27F, kWithoutContacts = 0x28, kLargeObjects = 1;
  trace(kStagesTrace, mode == TouchMode::contacts     ? kAllStages
                      : mode == TouchMode::restricted ? kWithoutContacts | kLargeObjects
                                                      : kWithoutContacts);
  trace(kModeTrace, touch_latch);
}

void process(std::span<const u8> packet, u32 flags) {
  if (touch_settings.forwarding & kRawFrames)
    tulvo_iface_xfer(packet.data(), static_cast<u32>(packet.size()), flags);
  static CleanFrame frame;  // too large for the stack
  if (packet.size() != sizeof frame) {
    ++_tulvo_log.unused;
    return;
  }
  const ProbedScope measured(kTouchFrameProbe);
  std::memcpy(static_cast<void*>(&frame), packet.data(), sizeof frame);
  if (frame.flags & CleanFrame::kIsNoisy) clean(frame.position);
  const TouchMode mode = chosen_touch_mode(touch_state.contacts().screening.options);
  find_touches(frame, mode);
  send_traces(mode);
  update_latch(frame);
  constexpr u8 kEveryFrame = 1 << 4;
  if (!(touch_settings.forwarding & kContacts) ||
      (mode == TouchMode::gestures && !(touch_settings.changes & kEveryFrame)))
    return;
  if (!report_contacts(frame, flags) || !(frame.flags & CleanFrame::kWantsAnswer)) return;
  ++_tulvo_log.baseline_commands;
  if (!ControllerRequest().set(0xA3, {1})) ++_tulvo_log.failed_baseline_commands;
}

// The controller's own report: it is kept until its frame's contacts are known.
void store(std::span<const u8> packet, u32 flags) {
  if (!(touch_settings.forwarding & kImages) || packet.size() < sizeof(FrameReportHeader)) return;
  if (!(touch_settings.forwarding & kContacts))
    return tulvo_iface_xfer(packet.data(), static_cast<u32>(packet.size()), flags);
  FrameReportHeader header;
  std::memcpy(&header, packet.data(), sizeof header);
  stored.size = static_cast<u32>(std::min(sizeof header + header.image_size, packet.size()));
  stored.time = header.time;
  std::copy_n(packet.begin(), stored.size, stored.bytes);
  if (header.report == kFrameReport) tulvo_iface_xfer(packet.data(), static_cast<u32>(packet.size()), flags);
}
}  // namespace

void tulvo_frame_process(std::span<const u8> packet, u32 flags) {
  switch (packet[0]) {
    case CleanFrame::kFirstType:
    case CleanFrame::kLastType: return process(packet, flags);
    case kImageReport:
    case kFrameReport: return store(packet, flags);
    default: return tulvo_iface_xfer(packet.data(), static_cast<u32>(packet.size()), flags);
  }
}

void CleanTouchState::tulvo_geometry_init() {
  grid = grid_of(geometry);
  tulvo_state_reset(memory);
  for (PalmRecord& palm : contacts().screening.palms) palm.least_border_difference = 0x7FFFFFFF;
  TouchKind::tulvo_class_estimate_reset(contacts().screening.estimate);
  screening.reset();
  large_object = {};
}
