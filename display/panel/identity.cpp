// Identifies the panel. The platform expert stores the results, so the panel is read only once after each boot.
#include <algorithm>

#include "common/bytes.h"
#include "display/av/base/log.h"
#include "display/panel/panel.h"
#include "kit/log.h"

namespace {
constexpr std::size_t kIdentityLength = 15, kExtendedPanelIdLength = 10;
constexpr u8 kDefaultMaxAnswerSize = 32;
constexpr const char *kIdentityProperty = "raw-panel-id", *kSerialProperty = "coverglass-serial-number";

std::span<const u8> as_bytes(const ZLKData& data) {
  return {reinterpret_cast<const u8*>(data.getBytesNoCopy()), data.getLength()};
}
}  // namespace

IoStatus Panel::read(PanelCommand address, std::size_t length, std::vector<u8>& bytes) {
  constexpr u32 kTries = 3;  // number of attempts, because an answer may be damaged
  IoStatus status = IoStatus::ok;
  for (u32 i = 0; i < kTries; ++i) {
    std::vector<u8> answer(std::max<std::size_t>(length, 2));
    answer[0] = address;
    std::size_t received = length;
    status = link_.receiveLongCommand(kPanelRead, answer.data(), &received);
    if (status != IoStatus::ok) continue;
    bytes.insert(bytes.end(), answer.begin(), answer.begin() + static_cast<long>(received));
    break;
  }
  return status;
}

IoStatus Panel::readPanelID() {
  if (const IoStatus status = link_.sendShortCommand(kPanelSetMaxAnswerSize, kDefaultMaxAnswerSize, 0);
      status != IoStatus::ok)
    return status;
  if (!identity_) identity_ = read_data_property(kIdentityProperty);
  if (!identity_) {
    std::vector<u8> identity;
    if (read(kPanelIdentity, kIdentityLength, identity) != IoStatus::ok) return IoStatus::no_device;
    identity_ = ZLKData::withBytes(std::as_bytes(std::span(identity)));
    publish(kIdentityProperty, identity);
  }
  if (settings_.needs_more_identity) read_additional_identity();
  if (settings_.needs_glass_serial && !read_data_property(kSerialProperty))
    if (const IoStatus status = read_glass_serial(); status != IoStatus::ok) return status;
  publish_colour_accuracy_index();
  return IoStatus::ok;
}

std::span<const u8> Panel::identity() const {
  return identity_ ? as_bytes(*identity_) : std::span<const u8>{};
}

void Panel::read_additional_identity() {
  constexpr const char* kProperty = "extended-panel-id";
  if (read_data_property(kProperty)) return;
  const auto first = identity();
  std::vector<u8> all(first.begin(), first.end());
  ignore(read(kReadExtendedPanelId, kExtendedPanelIdLength, all));
  publish(kProperty, all);
}

IoStatus Panel::read_glass_serial() {
  const std::size_t length = settings_.glass_serial_length, offset = settings_.glass_serial_offset;
  const auto set_max_answer_size = [this](std::size_t longest) {
    ignore(link_.sendShortCommand(kPanelSetMaxAnswerSize, static_cast<u8>(longest), 0));
  };
  std::vector<u8> serial;
  set_max_answer_size(length + offset);
  IoStatus status = run_with_unlocked_registers([&] {
    const IoStatus answer = read(kPanelGlassSerial, length + offset, serial);
    return answer == IoStatus::ok && serial.size() == length + offset ? IoStatus::ok : IoStatus::device_error;
  });
  set_max_answer_size(kDefaultMaxAnswerSize);
  if (status == IoStatus::device_error) AV_LOG_FOR(AVClass::service, kAvError, __func__, "CGSN read fail");
  if (status != IoStatus::ok) return status;
  const u8 size = static_cast<u8>(length);
  publish(kSerialProperty, std::span(serial).subspan(offset, length));
  publish("coverglass-serial-number-size", {&size, 1});
  return IoStatus::ok;
}

void Panel::publish_colour_accuracy_index() {
  constexpr const char* kProperty = "color-accuracy-index";
  const auto bytes = identity();
  if (read_data_property(kProperty) || bytes.size() < 2) return;
  u32 index;
  if (decodePanelIndex(tag_, bytes[1], bytes[0], &index) != IoStatus::ok || !index) return;
  for (const char* const key : {kProperty, "bics-param-set"})
    expert_.setPropertyByName(key, ZLKData::withBytes(bytes_of(index)));
}

IoStatus decodePanelIndex(const ZLKString& tag, u8 second, u8 first, u32* index) {
  constexpr struct {
    const char* tag;
    u8 lowest, highest;  // range of the identity's second byte
    u32 index;
  } kPanels[] = {
      {"DisplaySmall", 0x97, 0x97, 32}, {"DisplaySmall", 0x98, 0x98, 29}, {"DisplayLarge", 0xC2, 0xC5, 31},
      {"DisplayLarge", 0x97, 0x97, 33}, {"DisplayLarge", 0x98, 0x98, 30}, {"DispTargetWx71", 0, 0xFF, 58},
      {"DispTargetWx72", 0, 0xFF, 59},
  };
  constexpr u32 kLargeSeries = 31, kLargeSeriesOfA2 = 34;
  *index = 0;
  for (const auto& panel : kPanels)
    if (tag.isEqualToCString(panel.tag) && second >= panel.lowest && second <= panel.highest) {
      *index = panel.index == kLargeSeries && first == 0xA2 ? kLargeSeriesOfA2 : panel.index;
      return IoStatus::ok;
    }
  AV_LOG_FOR(AVClass::service, kAvError, __func__, "error = 0x%x", static_cast<u32>(IoStatus::unsupported));
  return IoStatus::unsupported;
}

// Reads the voltages that determine the panel's brightness. Two are read from panel registers, the others are part of
// the panel's identity.
void Panel::readDBVVP() {
  constexpr struct {
    const char *property, *message;
    PanelCommand address;
    u8 place;  // byte position in the identity, if the voltage has no register address
  } kPoints[] = {{"dbv-vpl", "DBVVPL read fail", kPanelLowVoltage, 0},
                 {"dbv-vpm", "DBVVPM read fail", kPanelMiddleVoltage, 0},
                 {"dbv-vph", "DBVVPH from panel id fail", {}, 5},
                 {"dbv-vpdig", "DBVVPDIG from panel id fail", {}, 4}};
  const auto bytes = identity();
  for (const auto& point : kPoints) {
    if (read_data_property(point.property)) continue;
    std::vector<u8> value;
    bool is_known;
    if (point.address) {
      is_known = read(point.address, 2, value) == IoStatus::ok && value.size() == 2;
    } else {
      is_known = bytes.size() > point.place;
      if (is_known) value.push_back(bytes[point.place]);
    }
    if (is_known)
      publish(point.property, std::span(value).first(1));
    else
      AV_LOG_FOR(AVClass::service, kAvError, __func__, "%s", point.message);
  }
}

// Some versions of the panel flicker at the lowest refresh rate (1 Hz) without this setting.
void Panel::send1HzDTXWorkAround() {
  const auto bytes = identity();
  const auto& builds = settings_.refresh_workaround_builds;
  if (bytes.empty() || std::ranges::find(builds, bytes[0]) == builds.end()) return;
  const IoStatus status = run_with_unlocked_registers([&] {
    return send(kPanelGenericLongWrite, {kPanelRefreshTiming, 0x02, 0x15, 0x59, 0x58});
  });
  if (status != IoStatus::ok)
    AV_LOG_FOR(AVClass::service, kAvError, __func__, "%s Failed to applied 1Hz DTX workaround", __func__);
}
