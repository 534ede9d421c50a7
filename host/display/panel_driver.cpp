#include "host/display/panel_driver.h"

#include <algorithm>

#include "common/reader.h"
#include "display/ambient_light/commands.h"
#include "host/display/av_session.h"

namespace host {
namespace {
enum Endpoint : u32 {
  kControllerEndpoint = 36,
  kPowerEndpoint = 37,
  kLinkRatesEndpoint = 38,
  kVideoInterfaceEndpoint = 41,
  kBrightnessEndpoint = 42
};
enum Command : u32 {
  kOpenCommand = 6,
  kWakeDisplayCommand = 10,
  kSleepDisplayCommand = 11,
  kCopyTimingsCommand = 31,
  kCopyColourModesCommand = 32
};

template <typename Record>
Record read_element_data(const Property& element) {
  return Reader(to_display_bytes(element["ElementData"].text)).read<Record>();
}
const Property& highest_scored_element(const Property& elements) {
  return *std::ranges::max_element(elements.members, {},
                                   [](const Property& element) { return element["Score"].number; });
}
}  // namespace

PanelDriver::PanelDriver(DisplayMachine& machine) : machine_(machine) {
  for (const u32 endpoint :
       {kControllerEndpoint, kPowerEndpoint, kVideoInterfaceEndpoint, kBrightnessEndpoint})
    machine.sessions(endpoint).connect();
}

IoStatus PanelDriver::set_power(bool on) {
  link_.reset();
  return AvSession(machine_.sessions(kPowerEndpoint), "pyxav-power-zorc")
      .command(0, 32, [on](AVRecord& fields) { fields.set(1, u32{on}); })
      .result();
}

IoStatus PanelDriver::select_link_rate(u32 row) {
  return AvSession(machine_.sessions(kLinkRatesEndpoint), "pyxav-sac-zorc")
      .command(0, 0x30,
               [row](AVRecord& fields) {
                 fields.set(1, u32{0});
                 fields.set(2, row);
               })
      .result();
}

void PanelDriver::sleep() {
  AvSession(machine_.sessions(kControllerEndpoint), "pyxav-controller-zorc")
      .command(kSleepDisplayCommand, 16);
}
void PanelDriver::wake() {
  AvSession(machine_.sessions(kControllerEndpoint), "pyxav-controller-zorc").command(kWakeDisplayCommand, 16);
}

VideoLinkData PanelDriver::select_best_link() {
  AvSession interface(machine_.sessions(kVideoInterfaceEndpoint), "pyxav-video-interface-zorc");
  VideoLinkData link{};
  link.timing = read_element_data<TimingRecord>(highest_scored_element(interface.copy(kCopyTimingsCommand)));
  link.colour =
      read_element_data<ColourRecord>(highest_scored_element(interface.copy(kCopyColourModesCommand)));
  return link;
}

IoStatus PanelDriver::run(PowerStep step) {
  constexpr u32 kStatus = 17;
  const auto answer = AvSession(machine_.sessions(kVideoInterfaceEndpoint), "pyxav-video-interface-zorc")
                          .command(step, 0x120, [this](AVRecord& fields) { fields.set(0, *link_); });
  link_ = answer.get<VideoLinkData>(0);
  return answer.status == IoStatus::ok ? answer.get<IoStatus>(kStatus) : answer.status;
}

IoStatus PanelDriver::start() {
  wake();
  AvSession(machine_.sessions(kVideoInterfaceEndpoint), "pyxav-video-interface-zorc")
      .command(kOpenCommand, 32);
  if (!link_) link_ = select_best_link();
  IoStatus status = IoStatus::ok;
  for (const PowerStep step : {prepare_start, start_, after_start})
    if (status == IoStatus::ok) status = run(step);
  return status;
}

IoStatus PanelDriver::stop() {
  if (!link_) return IoStatus::not_ready;
  IoStatus status = IoStatus::ok;
  for (const PowerStep step : {before_stop, stop_panel, complete})
    if (const IoStatus answer = run(step); status == IoStatus::ok) status = answer;
  return status;
}

IoStatus PanelDriver::send_brightness_command(u16 command, s32 value) {
  return machine_.sessions(kBrightnessEndpoint)["ltqroot-service"].command(command, bytes_of(value)).status;
}

IoStatus PanelDriver::ramp_brightness(double nits, double seconds) {
  const auto fixed = [](double value) { return static_cast<s32>(value * 65536); };
  const IoStatus status = send_brightness_command(LTQ::kLTQCommandSetTargetNits, fixed(nits));
  return status == IoStatus::ok ? send_brightness_command(LTQ::kLTQCommandTransitionRamp, fixed(seconds))
                                : status;
}

double PanelDriver::current_nits() {
  const Property value =
      machine_.sessions(kBrightnessEndpoint)["ltqroot-service"].property("CurrentBrightness");
  return static_cast<double>(value.number) / 65536;
}

}  // namespace host
