#include "host/display/panel_driver.h"

#include <algorithm>

#include "common/reader.h"
#include "display/ambient_light/commands.h"
#include "host/display/av_session.h"

namespace host {
namespace {
enum Endpoint : u32 { kController = 36, kPower = 37, kRates = 38, kInterface = 41, kBrightness = 42 };
enum Command : u32 { kOpen = 6, kWakeDisplay = 10, kSleepDisplay = 11, kCopyTimings = 31, kCopyColours = 32 };

template <typename Record>
Record element_data(const Property& element) {
  return Reader(display_bytes(element["ElementData"].text)).read<Record>();
}
const Property& best_of(const Property& elements) {
  return *std::ranges::max_element(elements.members, {},
                                   [](const Property& element) { return element["Score"].number; });
}
}  // namespace

PanelDriver::PanelDriver(DisplayMachine& machine) : machine_(machine) {
  for (const u32 endpoint : {kController, kPower, kInterface, kBrightness})
    machine.sessions(endpoint).connect();
}

IoStatus PanelDriver::set_power(bool on) {
  link_.reset();
  return AvSession(machine_.sessions(kPower), "pyxav-power-zorc")
      .command(0, 32, [on](AVRecord& fields) { fields.set(1, u32{on}); })
      .result();
}

IoStatus PanelDriver::choose_rate(u32 row) {
  return AvSession(machine_.sessions(kRates), "pyxav-sac-zorc")
      .command(0, 0x30,
               [row](AVRecord& fields) {
                 fields.set(1, u32{0});
                 fields.set(2, row);
               })
      .result();
}

void PanelDriver::sleep() {
  AvSession(machine_.sessions(kController), "pyxav-controller-zorc").command(kSleepDisplay, 16);
}
void PanelDriver::wake() {
  AvSession(machine_.sessions(kController), "pyxav-controller-zorc").command(kWakeDisplay, 16);
}

VideoLinkData PanelDriver::choose_link() {
  AvSession interface(machine_.sessions(kInterface), "pyxav-video-interface-zorc");
  VideoLinkData link{};
  link.timing = element_data<TimingRecord>(best_of(interface.copy(kCopyTimings)));
  link.colour = element_data<ColourRecord>(best_of(interface.copy(kCopyColours)));
  return link;
}

IoStatus PanelDriver::run(Step step) {
  constexpr u32 kStatus = 17;
  const auto answer = AvSession(machine_.sessions(kInterface), "pyxav-video-interface-zorc")
                          .command(step, 0x120, [this](AVRecord& fields) { fields.set(0, *link_); });
  link_ = answer.get<VideoLinkData>(0);
  return answer.status == IoStatus::ok ? answer.get<IoStatus>(kStatus) : answer.status;
}

IoStatus PanelDriver::start() {
  wake();
  AvSession(machine_.sessions(kInterface), "pyxav-video-interface-zorc").command(kOpen, 32);
  if (!link_) link_ = choose_link();
  IoStatus status = IoStatus::ok;
  for (const Step step : {prepare, start_, did_start})
    if (status == IoStatus::ok) status = run(step);
  return status;
}

IoStatus PanelDriver::stop() {
  if (!link_) return IoStatus::not_ready;
  IoStatus status = IoStatus::ok;
  for (const Step step : {will_stop, stop_, complete})
    if (const IoStatus answer = run(step); status == IoStatus::ok) status = answer;
  return status;
}

IoStatus PanelDriver::brightness(u16 command, s32 value) {
  return machine_.sessions(kBrightness)["ltqroot-service"].command(command, bytes_of(value)).status;
}

IoStatus PanelDriver::ramp_brightness(double nits, double seconds) {
  const auto fixed = [](double value) { return static_cast<s32>(value * 65536); };
  const IoStatus status = brightness(LTQ::kLTQCommandSetTargetNits, fixed(nits));
  return status == IoStatus::ok ? brightness(LTQ::kLTQCommandTransitionRamp, fixed(seconds)) : status;
}

double PanelDriver::nits() {
  const Property value = machine_.sessions(kBrightness)["ltqroot-service"].property("CurrentBrightness");
  return static_cast<double>(value.number) / 65536;
}

}  // namespace host
