// Shows the image's services, the answers of the service for the image itself, the sensors' data while the wrist moves,
// the microphone's sound, the haptics, and the distance to another device. soc/hub/board_options.cpp lists the options:
// ./run hubfw bmi286 raised whistle
#include <iostream>
#include <utility>

#include "common/reader.h"
#include "host/hub/ranging.h"
#include "host/text.h"
#include "hub/application/protocol.h"
#include "hub/sensors/light/protocol.h"
#include "hub/sensors/properties.h"
#include "hub/sensors/samples.h"
#include "tools/run_image/demonstration.h"
#include "tools/run_image/hub_day.h"
#include "tools/run_image/hub_sounds.h"

namespace {
using host::print;
using soc::Wrist;

void show_services(host::HubMachine& machine) {
  host::HubDriver& driver = machine.driver;
  std::cout << print("%u endpoints are open; these services are there:\n", driver.open_link_count());
  host::TableRows rows;
  for (const auto& [place, service] : driver.services())
    rows.push_back({service.name, print("endpoint %u", place.first), print("connection %#x", place.second)});
  std::cout << host::table(rows);
}

void show_application(host::HubMachine& machine) {
  auto& application = machine.driver.service("HMXApp");
  std::cout << "HMXApp says it is " << host::text_of(application.get(kVersion).data) << '\n';

  const soc::Core& core = machine.chip.core;
  const soc::Time asked = core.now(), busy = core.busy();
  const auto echo = application.command(kEcho, std::as_bytes(std::span("hello")));
  std::cout << print("it answers \"%s\" after %s s and %lu instructions\n", host::text_of(echo.data).c_str(),
                     host::seconds(core.now() - asked).c_str(), core.busy() - busy);

  const u32 seconds = 1;
  application.command(kWakeHostAfterDelay, bytes_of(seconds));
  machine.session.run_until([&] { return !application.reports.empty(); }, 2 * soc::kSecond);
  const auto& report = application.reports.at(0);
  std::cout << print("a second later it reports \"%s\"\n",
                     host::text_of(std::span(report.data).subspan(1)).c_str());
}

std::string format_axes(Reader data) {
  const auto sample = data.read<HMX_motion_sample>();
  return print("%8.3f %8.3f %8.3f", from_q16(sample.x), from_q16(sample.y), from_q16(sample.z));
}

constexpr struct {
  const char *service, *quantity;
  std::string (*show)(Reader data);
} kSensors[] = {
    {"accel", "acceleration (g)", format_axes},
    {"gyro", "rotation (degrees/s)", format_axes},
    {"compass", "magnetic field (uT)", format_axes},
    {"pressure", "pressure (kPa)",
     [](Reader data) { return print("%.3f", data.read<HMX_pressure_sample>().pressure / 65536.0); }},
    {"als", "light (lux)", [](Reader data) { return print("%u", data.read<HMX_light_sample>().lux); }},
    {"sip-temp", "temperature (C)",
     [](Reader data) { return print("%.2f", from_q16(data.read<HMX_temperature_sample>().temperature)); }},
};

// The light sensor needs its factory calibration from the host, and takes its interval in milliseconds.
void switch_on(host::HubMachine& machine, host::HubService& sensor) {
  constexpr u32 kInterval = 10'000;
  constexpr u16 kLightInterval = 43;
  if (sensor.name != "als") return ignore(sensor.set(kReportInterval, kInterval));
  ignore(sensor.set(kLightCalibration, machine.board.environment.light.calibration()));
  ignore(sensor.set(kReportInterval, kLightInterval));
}

void show_motion(host::HubMachine& machine) {
  constexpr u32 kRows = 10;
  constexpr double kSeconds = 1;
  host::TableRows rows{{"seconds"}};
  std::cout << "\nits sensors, while their wearer's wrist moves:\n";
  for (const auto& [name, quantity, show] : kSensors) {
    if (!machine.driver.has_service(name)) continue;
    auto& sensor = machine.driver.service(name);
    std::cout << print("  %s: %s %s\n", name, host::text_of(sensor.get(kVendor).data).c_str(),
                       host::text_of(sensor.get(kModel).data).c_str());
    switch_on(machine, sensor);
    rows[0].push_back(quantity);
  }
  machine.board.start_movements({{Wrist::still, 0.2}, {machine.board.options.movement, kSeconds}});
  for (u32 row = 0; row <= kRows; ++row) {
    machine.session.run_for(120 * soc::kMillisecond);
    rows.push_back({host::seconds(machine.chip.now())});
    for (const auto& [name, quantity, show] : kSensors) {
      if (!machine.driver.has_service(name)) continue;
      const auto& reports = machine.driver.service(name).reports;
      rows.back().push_back(reports.empty() ? "" : show(Reader(reports.back().data)));
    }
  }
  std::cout << host::table(rows);
  for (const auto& [name, quantity, show] : kSensors)
    if (machine.driver.has_service(name)) ignore(machine.driver.service(name).set(kReportInterval, u32{0}));
}

void show_ranging(host::HubMachine& machine) {
  constexpr u16 kTicket = 1;
  soc::RangingRadio& radio = machine.board.ranging_radio;
  host::Ranging ranging(machine);
  std::cout << "\nthe ranging radio has its firmware; another device comes nearer:\n";
  ignore(ranging.request(kTicket));
  // Meanwhile the hub synchronises its clock with the radio's.
  machine.session.run_for(30 * soc::kMillisecond);
  ignore(ranging.start(kTicket, 0));
  host::TableRows rows{{"seconds", "metres"}};
  for (radio.distance = 3; rows.size() < 7; radio.distance -= 0.45) {
    machine.session.run_until([&] { return !ranging.ranges.empty(); });
    for (const auto& [ticket, time, metres] : std::exchange(ranging.ranges, {}))
      rows.push_back({host::seconds(time * soc::kMicrosecond), print("%.2f", metres)});
  }
  ignore(ranging.cancel(kTicket));
  std::cout << host::table(rows);
}

const Demonstration demonstration({"hubfw"},
                                  {scene<show_services>("services"), scene<show_application>("application"),
                                   scene<show_motion>("sensors"), scene<show_day>("day"),
                                   scene<show_fall>("fall"), scene<play_and_show_sounds>("sounds"),
                                   scene<show_haptic_taps>("taps"), scene<show_ranging>("ranging")});
}  // namespace
