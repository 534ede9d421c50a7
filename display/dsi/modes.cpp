// Changes the mode of the link to the panel while the link is active, and handles the interrupts of the link.
#include "display/dsi/guards.h"
#include "display/dsi/poll.h"

IoStatus PanelLink::enableHighSpeedMode(bool enable) {
  return workloop_->runAction([&] {
    ZLK_ASSERT(is_up_, "getLinkStatus()");
    if (is_fast_ == enable) return IoStatus::ok;
    const LinkUserGuard use(*this);
    if (enable)  // reading the status registers discards events from before this call
      for (const u32 status : {kDsiStatus0, kDsiStatus1}) read_register32(hardware_.host.base + status);
    set_interrupts_enabled(enable);
    modify<DsiClockLane>(hardware_.host, [&](DsiClockLane& lane) { lane.runs = enable; });
    is_fast_ = enable;
    return IoStatus::ok;
  });
}

IoStatus PanelLink::enableVideo(bool enable) {
  return workloop_->runAction([&] {
    ZLK_ASSERT(is_up_, "getLinkStatus()");
    const LinkUserGuard use(*this);
    const bool is_command_mode = configuration_.modes[kNormal].timing->is_command_mode;
    write(hardware_.host, DsiModeRegister{!enable || is_command_mode});
    if (enable && is_command_mode)
      modify<DsiCommandSettings>(hardware_.host,
                                 [](DsiCommandSettings& commands) { commands.is_slow_for_pictures = false; });
    return IoStatus::ok;
  });
}

IoStatus PanelLink::enableLPM(bool enable) {
  return workloop_->runAction([&] {
    ZLK_ASSERT(!is_up_, "!getLinkStatus()");
    mode_ = enable ? kLowPower : kNormal;
    return IoStatus::ok;
  });
}

IoStatus PanelLink::setPLLFreq(u32 n, u32 m, u32 p) {
  return workloop_->runAction([&] {
    if (!is_agile_) return IoStatus::not_ready;
    if (!is_up_ || !is_fast_) return IoStatus::offline;
    constexpr u32 kRetunes = 1 << 3;
    const auto retune = [this] { return read_register32(hardware_.phy.base + kPhyRetune); };
    poll_until([&] { return !(retune() & kRetunes); });
    modify<PhyPll>(hardware_.phy, [&](PhyPll& pll) { pll.set_dividers(n, m, p); });
    write_phy_register(kPhyRetune, retune() | kRetunes);
    return IoStatus::ok;
  });
}

IoStatus PanelLink::waitForFrameIdle(bool wait) {
  return workloop_->runAction([&] {
    if (!configuration_.has_partial_updates || is_frame_idle_) return IoStatus::ok;
    if (!wait) return IoStatus::not_ready;
    while (!is_frame_idle_) ignore(workloop_->sleep(&is_frame_idle_));
    return IoStatus::ok;
  });
}

IoStatus PanelLink::pulseClockLane() {
  return workloop_->runAction([&] {
    if (users_ || !is_up_) return IoStatus::error;
    const auto lane = read<DsiClockLane>(hardware_.host);
    if (!lane.runs) return IoStatus::error;
    write(hardware_.host, DsiClockLane{1});
    _ksq_delay_ticks(1);
    write(hardware_.host, lane);
    return IoStatus::ok;
  });
}

void PanelLink::stop_lanes() {
  if (!is_up_) return;
  write_phy_register(0x14, 0);
  write_phy_register(0x10, 0x3F);
}

bool PanelLink::handle_interrupt() {
  if (!is_up_) return false;
  const u32 others = read_register32(hardware_.host.base + kDsiStatus0);
  const auto status = read<DsiStatus>(hardware_.host);
  if (status.is_frame_idle) {
    is_frame_idle_ = true;
    ZLKWorkloop::wakeup(&is_frame_idle_, true);
  }
  if (status.command_done) {
    is_command_done_ = true;
    errors_ |= status.word;
  }
  if (configuration_.panics_on_error && (others || status.errors)) ZLKPanic("ERROR");
  return true;
}
