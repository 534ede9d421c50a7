// The host's driver switches on the built-in panel, and the panel lists the commands that it receives.
#include "tools/run_image/panel.h"

#include <algorithm>
#include <iostream>
#include <map>

#include "host/display/panel_driver.h"
#include "host/text.h"
#include "tools/run_image/link_events.h"

namespace {
using host::print;

std::string packet_name(const soc::MipiPanel::SupplyLineChange& change) {
  constexpr const char* kNames[] = {"supply VDD", "supply DVDD", "supply VCI", "clock", "reset"};
  return kNames[change.line] + std::string(change.on ? " on" : " off");
}

std::string packet_name(const soc::MipiPanel::Packet& packet) {
  static const std::map<u8, const char*> kCommands = {
      {0x10, "go to sleep"},       {0x11, "wake up"},
      {0x28, "display off"},       {0x29, "display on"},
      {0x2A, "columns"},           {0x2B, "rows"},
      {0x51, "brightness"},        {0x53, "brightness is controlled"},
      {0xB0, "maker's registers"}, {0xB1, "who are you?"},
      {0xC4, "low voltage?"},      {0xC5, "middle voltage?"},
      {0xE0, "more identity?"},    {0xE7, "refresh timing"}};
  if (packet.type == 0x37) return print("longest answer %u bytes", packet.bytes.at(0));
  const auto known = kCommands.find(packet.bytes.empty() ? u8{} : packet.bytes[0]);
  std::string text = known == kCommands.end() ? "?" : known->second;
  for (std::size_t i = 1; i < packet.bytes.size(); ++i) text += print(" %02x", packet.bytes[i]);
  return text;
}

// Prints all events since the previous call.
void print_events(soc::MipiPanel& panel, soc::Time start) {
  std::multimap<soc::Time, std::string> events;
  for (const auto& change : panel.switches) events.emplace(change.time, packet_name(change));
  for (const auto& packet : panel.packets) events.emplace(packet.time, packet_name(packet));
  for (const auto& [time, text] : events)
    std::cout << print("  %8.3f ms  %s\n", static_cast<double>(time - start) / soc::kMillisecond,
                       text.c_str());
  panel.switches.clear();
  panel.packets.clear();
}
}  // namespace

// Uses a machine on which the firmware leaves the panel to the host.
void show_panel() {
  host::DisplayMachine machine;
  machine.session.image.patches().set('bArg', "gxv_vistub=1");
  machine.session.boot();
  host::PanelDriver driver(machine);
  soc::MipiPanel& panel = machine.panel;
  panel.starts_black = true;  // its brightness changes, but it receives no picture
  const auto run = [&](const char* what, auto action) {
    const soc::Time start = machine.chip.now();
    const IoStatus status = action();
    std::cout << what
              << (status == IoStatus::ok ? ":\n" : print(", which fails: %#x\n", static_cast<u32>(status)));
    print_events(panel, start);
  };
  run("the host powers the panel", [&] {
    const IoStatus status = driver.set_power(true);
    return status == IoStatus::ok ? driver.start() : status;
  });
  std::cout << print("  its link has %.0f Mbit/s\n", machine.link.lane_rate() / 1e6);

  std::cout << "the host moves its brightness, of which the panel has 1023 steps:\n";
  for (const auto& [nits, seconds] : {std::pair{300.0, 0.5}, {1000, 0.5}, {20, 1}}) {
    const soc::Time busy = machine.chip.core.busy();
    ignore(driver.ramp_brightness(nits, seconds));
    std::string way;
    for (int part = 0; part < 6; ++part) {
      machine.session.run_for(static_cast<soc::Time>(seconds / 5 * soc::kSecond));
      way += print(" %u", panel.brightness());
    }
    const u64 cost = (machine.chip.core.busy() - busy) / std::max<std::size_t>(panel.packets.size(), 1);
    std::cout << print("  %4.0f nits after %.1f s: %s; %zu steps of %llu instructions\n",
                       driver.current_nits(), seconds, way.c_str(), panel.packets.size(),
                       static_cast<unsigned long long>(cost));
    panel.packets.clear();
  }
  show_link_events(machine);
  run("and switches it off", [&] {
    const IoStatus status = driver.stop();
    return status == IoStatus::ok ? driver.set_power(false) : status;
  });
  for (const auto& mistake : panel.protocol_errors)
    std::cout << "the panel did not like it: " << mistake << '\n';
}
