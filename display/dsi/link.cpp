#include "display/dsi/link.h"

#include "display/dsi/guards.h"
#include "display/dsi/poll.h"

namespace {
void wait(u32 microseconds) { _ksq_delay_ticks(microseconds); }
}  // namespace

void PanelLink::start(ZLKWorkloop& workloop, const Hardware& hardware, const Configuration& configuration) {
  workloop_ = &workloop;
  hardware_ = hardware;
  configuration_ = configuration;
}

bool PanelLink::getLinkStatus() {
  return workloop_->runAction([&] { return is_up_; });
}

IoStatus PanelLink::enableInterface(bool enable) {
  const Transaction transaction(*this);  // a packet may still be in the queue
  return workloop_->runAction([&] {
    if (is_up_ == enable) ZLKPanic("Duplicate _enableInterfaceGated");
    if (enable)
      bring_up_link();
    else
      bring_down_link();
    return IoStatus::ok;
  });
}

void PanelLink::write_host_controller_registers(std::initializer_list<u32> offsets) const {
  for (const u32 offset : offsets) write_host_controller_register(offset, images_[mode_].host[offset]);
}
void PanelLink::write_phy_registers(std::initializer_list<u32> offsets) const {
  for (const u32 offset : offsets) write_phy_register(offset, images_[mode_].phy[offset]);
}

void PanelLink::bring_up_link() {
  hardware_.owner->set_link_power(true);
  if (!std::exchange(has_images_, true)) prepare_registers();
  program();
  is_fast_ = false;
  for (const u32 clear : {0, 0, 1}) {
    write(hardware_.host, DsiTestControl{clear});
    wait(1);
  }
  for (const PhySetting& setting : configuration_.phy) set_phy_register(setting);
  for (const u32 power : {4, 5, 7}) {
    wait(30);
    write_host_controller_register(kDsiPhyPower, power);
  }
  start_lanes(start_clock());
  if (configuration_.has_queue) {
    write_register32(hardware_.queue.base + 0x20, hardware_.host_address + kDsiHeader);
    write_register32(hardware_.queue.base + 0x24, hardware_.host_address + kDsiPayload);
    // If only the image has restarted, the queue can still be enabled.
    write(hardware_.queue, DsiQueueEnable{uses_queue_});
  }
  set_link_up(true);
}

void PanelLink::prepare_registers() {
  DsiRegisters now;
  for (const u32 offset : {u32{kDsiClockLane}, 0xD0u, 0xD4u})
    now.host[offset] = read_register32(hardware_.host.base + offset);
  for (const u32 offset : {0x10u, u32{kPhyStartControl}})
    now.phy[offset] = read_register32(hardware_.phy.base + offset);
  for (const Mode mode : {kNormal, kLowPower})
    if (const auto& [timing, link] = configuration_.modes[mode]; timing)
      images_[mode] = make_registers(*timing, *link, now);
  auto& normal = images_[kNormal].host;
  if (configuration_.panics_on_error) {
    normal[kDsiInterruptMask0] = 0x1F'FFFF;
    normal[kDsiInterruptMask1] = 0x4'1FFF;
  }
  write_host_controller_register(kDsiInterruptMask0, normal[kDsiInterruptMask0]);
  if (configuration_.panics_on_error)
    write_host_controller_register(kDsiInterruptMask1, normal[kDsiInterruptMask1]);
  else if (configuration_.has_partial_updates)
    write_host_controller_register(kDsiInterruptMask1, 0x4'0000);
}

void PanelLink::program() {
  constexpr u32 kClockOff = 0x8000'0000;
  write_host_controller_registers({kDsiChannel, kDsi3D});
  write_phy_register(kPhyStartControl, kClockOff);
  write_host_controller_registers({kDsiPixelFormat, 0x114});
  write_phy_registers({kPhyPixelFormat, 0x10});
  write_host_controller_registers({kDsiClocks, kDsiPacketSettings, kDsiSignalPolarities, kDsiLowPowerCommands,
                                   kDsiVideo, kDsiLineSize, kDsiSyncTime, kDsiBackPorchTime, kDsiLineTime,
                                   kDsiSyncLines, kDsiBackPorchLines, kDsiActiveLines, kDsiFrontPorchLines,
                                   0xD0, 0xD4, 0x104, 0x108, 0x120});
  write_host_controller_register(kDsiClockLane, 0);
  write_host_controller_registers({kDsiDataLaneTiming, kDsiClockLaneTiming, 0xF4, kDsiLanes});
  if (configuration_.modes[mode_].link->maps_lanes) write_phy_registers({kPhyLaneMap});
  write_host_controller_registers({0xEC, kDsiCommandSize, 0xE4, 0xE8, 0xE0});
  DsiClockLane lane;
  lane.is_automatic = +DsiClockLane{images_[mode_].host[kDsiClockLane]}.is_automatic;
  write(hardware_.host, lane);
  write_host_controller_registers({kDsiCommandMode, kDsiHighSpeedReadTimeout, kDsiHighSpeedWriteTimeout,
                                   kDsiLowPowerReadTimeout, kDsiLowPowerWriteTimeout, kDsiTurnaroundTimeout});
}

// Sets a register of the lanes through their test pins, which accept an address at the falling edge of the clock and
// data at the rising edge. Address 0 selects the page.
void PanelLink::set_phy_register(const PhySetting& setting) {
  const auto set_clock = [this](bool on) {
    modify<DsiTestControl>(hardware_.host, [on](DsiTestControl& control) { control.clock = on; });
    if (on) wait(1);  // the clock falls together with the change that follows
  };
  const auto change = [this](auto action) {
    modify<DsiTestData>(hardware_.host, action);
    wait(1);
  };
  const auto select = [&](u32 address) {
    change([](DsiTestData& pins) { pins.is_address = true; });
    set_clock(true);
    change([address](DsiTestData& pins) { pins.in = address; });
    set_clock(false);
    change([](DsiTestData& pins) { pins.is_address = false; });
  };
  const auto set_data = [&](auto value_of) {
    change([&](DsiTestData& pins) { pins.in = value_of(+pins.out); });
    set_clock(true);
  };
  write(hardware_.host, DsiTestControl{});
  wait(1);
  set_clock(false);
  // The pin that marks addresses has to rise, whatever its level was.
  modify<DsiTestData>(hardware_.host, [](DsiTestData& pins) { pins.is_address = false; });
  select(0);
  set_data([&](u32) { return setting.address >> 8 & 0xF; });
  set_clock(false);
  select(setting.address);
  set_data([&](u32 present) { return (present & ~setting.mask) | setting.value; });
}

u32 PanelLink::start_clock() {
  constexpr u32 kPllOff = 0x9000'3000, kPllOn = 0x9200'3000, kWithoutPll = 0x9500'3000, kCalibrates = 4,
                kUpdates = 0x0800'0000;
  constexpr u32 kPllSettle = 30, kPlainSettle = 5;
  const u32 start = images_[mode_].phy[kPhyStartControl] & PllStartValue::kMask;
  if (!PhyPll{images_[mode_].phy[kPhyPll]}.is_configured()) {
    write_host_controller_register(kDsiPower, 1);
    write_host_controller_register(kDsiPhyPower, 4);
    write_phy_register(kPhyStartControl, PllStartValue::value(start) | kWithoutPll);
    return kPlainSettle;
  }
  write_phy_register(kPhyStartControl, kPllOff);
  write_host_controller_register(kDsiPower, 1);
  write_host_controller_register(kDsiPhyPower, 7);
  write_phy_register(kPhyStartControl, start | kPllOn);
  write_phy_register(kPhyStartControl, start | kPllOn | kCalibrates);
  poll_until([this] { return !(read_register32(hardware_.phy.base + kPhyStartControl) & kCalibrates); });
  write_phy_registers({kPhyDividers});
  if (configuration_.version == 4) write_phy_registers({0x68, 0x6C});
  write_phy_registers({kPhyPll});
  wait(5);
  write_phy_register(kPhyStartControl, start | kPllOn | kUpdates);
  wait(1);
  write_phy_register(kPhyStartControl, start | kPllOn);
  wait(1);
  if (is_agile_) {
    write_phy_registers({0x28});
    write_phy_register(kPhyStartControl,
                       read_register32(hardware_.phy.base + kPhyStartControl) & 0xEFFF'CFFF);
    write_phy_register(kPhyRetune, read_register32(hardware_.phy.base + kPhyRetune) & ~4u);
  }
  wait(30);
  return kPllSettle;
}

void PanelLink::start_lanes(u32 settle) {
  // Bits that show that all lanes have stopped, indexed by the number of lanes.
  constexpr u32 kStopped[] = {0x14, 0x94, 0x294, 0xA94};
  write_host_controller_register(kDsiPhyPower, 0xD);
  wait(settle);
  write_host_controller_register(kDsiPhyPower, 0xF);
  poll_until([this] { return read_register32(hardware_.phy.base + kPhyLocked) & 0x10; });
  const u32 stopped = kStopped[images_[mode_].host[kDsiLanes] & 3];
  poll_until([&] { return (read_register32(hardware_.host.base + kDsiPhyStatus) & stopped) == stopped; },
             "wait for stop state timeout");
}

void PanelLink::bring_down_link() {
  set_link_up(false);
  write(hardware_.host, DsiTestControl{1});
  wait(1);
  const auto clear = [this](u32 bits) {
    write_host_controller_register(kDsiPhyPower, read_register32(hardware_.host.base + kDsiPhyPower) & ~bits);
  };
  clear(0xD);
  wait(1);
  clear(2);
  write_host_controller_register(kDsiPower, 0);
  hardware_.owner->set_link_power(false);
}

void PanelLink::set_link_up(bool is_up) {
  is_up_ = is_up;
  if (configuration_.has_partial_updates || configuration_.has_queue || configuration_.panics_on_error) {
    Owner& owner = *hardware_.owner;
    if (is_up) {
      owner.route_link_interrupts(true);
      set_interrupts_enabled(true);
      owner.set_link_interrupts(true);
    } else {
      owner.set_link_interrupts(false);
      set_interrupts_enabled(false);
      owner.route_link_interrupts(false);
    }
  }
  is_frame_idle_ = true;
  ZLKWorkloop::wakeup(&is_frame_idle_, true);
}

void PanelLink::set_interrupts_enabled(bool on) {
  if (on) {
    write_host_controller_registers({kDsiInterruptMask0, kDsiInterruptMask1});
    return;
  }
  write_host_controller_register(kDsiInterruptMask0, 0);
  write_host_controller_register(kDsiInterruptMask1, 0);
}
