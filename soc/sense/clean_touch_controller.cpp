#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "sense/touch/clean/frames.h"
#include "sense/touch/clean_link/packets.h"
#include "sense/touch/contacts/contact_report.h"
#include "soc/append.h"
#include "soc/sense/touch_controller.h"

namespace soc {
namespace {
class CleanTouchController : public TouchController {
 public:
  CleanTouchController(ChipInterface& chip, SignalCallback on_signal)
      : TouchController(chip, std::move(on_signal), kCleanGlassRowCount, 1) {}

  Bytes description() const override {
    const DistanceOnGlass length{static_cast<s32>(glass.pitch * 100), 100};
    Bytes bytes;
    append(bytes, CleanGlassGeometry{
                      .row = length, .column = length, .bottom = length, .top = length, .side = length});
    return bytes;
  }

 protected:
  bool may_sleep() const override { return true; }
  Bytes frame(double seconds, const std::vector<Finger>& fingers) override {
    CleanFrame frame{.number = next_sequence_number(),
                     .time = static_cast<u32>(seconds * 1000),
                     .for_host = {1, 2, 3, 4},
                     .position = {},
                     .force = {}};
    if (requests_touch_state) frame.flags = CleanFrame::kRequiresAnswer;
    if (glass.interference != Interference{}) frame.flags |= CleanFrame::kNoisy;
    const auto position = glass.measure(fingers), force = glass.measure(fingers);
    std::ranges::copy(position, frame.position);
    std::ranges::copy(force, frame.force);
    Bytes bytes;
    append(bytes, frame);
    return bytes;
  }

  std::optional<Bytes> answer(u8 report) override {
    enum Report : u8 { kSensorSize = 0xD0, kCalibration = 0xD9, kGeometry = 0xDE };
    switch (report) {
      case kGeometry: return description();
      case kCalibration: return Bytes(16);
      case kSensorSize:
        // The first record contains the size of the sensor.
        return Bytes{1, 1, 0, kCleanGlassRowCount, 0, 0, kCleanGlassColumnCount, 0};
      default: return std::nullopt;
    }
  }

  Bytes answer_transfer(std::span<const u8> header) override {
    Bytes bytes;
    if (header[1])
      append(bytes, header[0] == CleanGlassPacket::read ? next_event() : CleanGlassPacket{reply_});
    else
      append(bytes, reply_);
    return bytes;
  }

  void receive_transfer(std::span<const u8> bytes) override {
    constexpr u8 kUnknown = 4;
    CleanGlassPacket packet;
    if (bytes.size() != sizeof packet || is_silent) return;
    std::memcpy(static_cast<void*>(&packet), bytes.data(), sizeof packet);
    if (packet.phase != CleanGlassPacket::write) return;
    if (packet.is_event) {
      if (packet.status & CleanGlassPacket::kAcknowledgedFlag) ++acknowledged;
      return;
    }
    const auto payload = TouchController::answer(packet.is_get, packet.content());
    packet.status = payload ? 0 : kUnknown;
    packet.set_content(payload.value_or(Bytes{packet.payload[0]}));
    reply_ = packet;
  }

 private:
  // The firmware must acknowledge all events except frames.
  CleanGlassPacket next_event() {
    const Bytes payload = next();
    const bool is_frame = payload.size() == sizeof(CleanFrame);
    CleanGlassPacket event{
        .phase = CleanGlassPacket::read,
        .is_event = 1,
        .type = is_frame ? CleanGlassPacket::event : CleanGlassPacket::event_to_acknowledge,
        .length = 0,
        .sequence = is_frame ? sequence_++ : report_sequence_++};
    event.set_content(payload);
    schedule_signal();
    return event;
  }

  CleanGlassPacket reply_{
      .phase = CleanGlassPacket::read, .is_event = 0, .type = CleanGlassPacket::reply, .length = 0};
  u8 sequence_ = 0, report_sequence_ = 0;
};

// Finds the contacts itself and reports them in the host's format, followed by one report without contacts. Stores the
// host's settings, but ignores them: it also reports contacts while the host requests only gestures.
class ContactTouchController final : public CleanTouchController {
 public:
  using CleanTouchController::CleanTouchController;

 private:
  Bytes frame(double seconds, const std::vector<Finger>& fingers) override {
    using enum ContactPhase;
    std::vector<ReportedContact> contacts;
    for (std::size_t i = 0; i < std::max(fingers.size(), touching_.size()); ++i) {
      const bool is_new = i >= touching_.size(), is_lifted = i >= fingers.size();
      const ContactPhase phase = is_lifted ? lifted : is_new ? just_accepted : accepted;
      const Finger& finger = is_lifted ? touching_[i] : fingers[i];
      contacts.push_back({.id = static_cast<u8>(i + 1),
                          .phase = static_cast<u8>(phase),
                          .status = i ? ContactStatus::additional_finger : ContactStatus::first_finger,
                          .position = {in_hundredths(finger.x), in_hundredths(finger.y)}});
    }
    touching_ = fingers;
    if (contacts.empty() && !std::exchange(has_contacts_, false)) return {};
    has_contacts_ = !contacts.empty();
    Bytes bytes;
    append(bytes, FrameReportHeader{.frame_number = next_sequence_number(),
                                    .time = static_cast<u32>(seconds * 1000),
                                    .frame_flags = 0,
                                    .image_setting = 0,
                                    .contacts = static_cast<u8>(contacts.size()),
                                    .flags = 0});
    for (const ReportedContact& contact : contacts) append(bytes, contact);
    return bytes;
  }
  void clear_state() override {
    touching_.clear();
    has_contacts_ = false;
  }
  static s16 in_hundredths(double millimetres) { return static_cast<s16>(std::lround(100 * millimetres)); }

  std::vector<Finger> touching_;
  bool has_contacts_ = false;  // whether the last report contained contacts
};
}  // namespace

std::unique_ptr<TouchController> make_contact_touch_controller(ChipInterface& chip,
                                                               TouchController::SignalCallback on_signal) {
  return std::make_unique<ContactTouchController>(chip, std::move(on_signal));
}
std::unique_ptr<TouchController> make_clean_touch_controller(ChipInterface& chip,
                                                             TouchController::SignalCallback on_signal) {
  return std::make_unique<CleanTouchController>(chip, std::move(on_signal));
}

}  // namespace soc
