#include "host/display/machine.h"

#include "common/reader.h"
#include "host/machines.h"

namespace host {

extern const MachineFactory display_machine = machine_factory<DisplayMachine>("dispfw");

DisplayMachine::DisplayMachine(std::string_view image, const MachineOptions& options)
    : Machine(image, options, {.host_ram = chip::kDisplayHostRamAddress}) {
  session.image.patches().set('dspT', "DispTargetWx72");
  session.image.patches().set('role', 1);     // the built-in display
  session.image.patches().set('dspI', 0x2A);  // the larger panel
  connect_panel();
}

DisplayMachine::~DisplayMachine() = default;

void DisplayMachine::boot() {
  session.boot();
  if (boot_loader.start_display() != IoStatus::ok)
    throw std::runtime_error("the display refuses the boot loader's request to start");
}

void DisplayMachine::connect_panel() {
  // As in display/power/power_domains.cpp
  constexpr u64 kFirstDisplayDomain = 0x10'C000;
  chip.power_manager.parents = {{0x10'C008, kFirstDisplayDomain},
                                {0x10'C010, kFirstDisplayDomain},
                                {0x10'C018, 0x10'C010},
                                {chip::kDisplayPipePowerRegister, 0x10'C018}};
  chip.power_manager.delay = [this](u64 offset, std::function<void()> follow) {
    if (offset < kFirstDisplayDomain)
      follow();
    else
      chip.core.schedule_after(soc::kMicrosecond, std::move(follow));
  };
  chip.power_manager.connect(chip::kDisplayPipePowerRegister, [this] { pipe.power_off(); });
  chip.add_device(chip::kDsiHostAddress, chip::kDsiHostSize, link.host, {chip::kDsiPowerRegister});
  chip.add_device(chip::kDsiPhyAddress, chip::kDsiPhySize, link.clocks, {chip::kDsiPowerRegister});
  chip.add_device(chip::kDsiQueueAddress, chip::kDsiQueueSize, link.queue, {chip::kDsiPowerRegister});
  chip.power_manager.connect(chip::kDsiPowerRegister, [this] { link.power_off(); });
  for (const chip::MemoryWindow& window : chip::kDisplayMemoryWindows) {
    const std::string_view name = window.name;
    if (name == "wake timer") chip.core.add_device(window.address, window.size, wake_timer);
    if (name == "comms") chip.core.add_device(window.address, window.size, interrupt_routes);
  }
  pipe.on_frame_sent = [this](bool is_whole) { panel.receive_picture(is_whole); };
  chip.on_power_down = [this] { interrupt_routes.power_off(); };
  const struct {
    u32 key;
    soc::MipiPanel::Line line;
    u32 on, off;
  } lines[] = {{'rBK2', soc::MipiPanel::vdd, 0x0501'0001, 0x0501'0000},
               {'rBK3', soc::MipiPanel::dvdd, 0x0502'0001, 0x0502'0001},
               {'rLD5', soc::MipiPanel::vci, 1, 0},
               {'gP08', soc::MipiPanel::clock, 0x0300'0004, 0x0300'0001},
               {'gP0c', soc::MipiPanel::reset, 0x0300'0001, 0xFFFF'0024}};
  for (const auto& [key, line, on, off] : lines)
    controller.actions[key] = [this, line, on, off](std::span<const std::byte> bytes) {
      const u32 value = Reader(bytes).read<u32>();
      if (value != on && value != off)
        panel.protocol_errors.push_back("a supply or pin was set to an unknown value");
      panel.set(line, value == on);
      return std::vector<std::byte>();
    };
}

DisplaySessions& DisplayMachine::sessions(u32 endpoint) {
  return sessions_.try_emplace(endpoint, session, endpoint).first->second;
}

u64 DisplayMachine::firmware_object_count() {
  u64 count = 0;
  for (const auto& record : system["system"].property("ZLKDiagnostics").members)
    count += record["count"].number;
  return count;
}

}  // namespace host
