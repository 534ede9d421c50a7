// A host that sends random requests at random times, and checks that each of its swaps is reported exactly once.
//
//   RandomHost host(seed, {.boot_arguments = "gxv_vistub=1"});
//   host.perform_random_action();
//   host.pause();
//   host.settle();  // throws if something has gone wrong
#pragma once
#include <deque>
#include <random>
#include <set>

#include "display/registry/runtime_properties.h"
#include "host/display/av_session.h"
#include "host/display/panel_driver.h"
#include "host/text.h"

namespace host {

struct RandomHostOptions {
  const char *name, *boot_arguments = "", *image = "dispfw";
  bool protects_from_flash = false, counts_wear = false, is_external = false;
  bool is_busy = false;  // the host answers calls late, and the coprocessor handles interrupts late
  // The host controls the panel itself, so the firmware does not keep it dark until its first picture.
  bool controls_panel = false;
  u32 seed = 1;
};

class RandomHost : public DisplayMachine {
 public:
  RandomHost(u32 seed, const RandomHostOptions& options)
      : DisplayMachine(options.image),
        is_external_(options.is_external),
        counts_wear_(options.counts_wear),
        random_(seed) {
    constexpr u32 kBehindExternalLink = 0x200'0001;
    session.image.patches().set('bArg', options.boot_arguments);
    if (is_external_) session.image.patches().set('role', kBehindExternalLink);
    // With either option, the panel is lit before it has received a picture.
    panel.starts_black = options.protects_from_flash || options.controls_panel;
    session.boot();
    for (const u32 endpoint : {34, 36}) sessions(endpoint).connect();
    if (options.protects_from_flash)
      ignore(sessions(34)["pyxexpert-service"].set("KSF_version", bytes_of(1u)));
    driver.registry.set_frame_timing();
    driver.link.answer(driver_calls::swap_done, [this](const SwapCompletion& done) {
      if (is_active_ && chance(8)) show();
      driver.complete(done.swap_id, done.is_shown);
      if (is_active_ && chance(8)) cancel();
    });
    driver.connect();
    for (const auto& [width, height] : {std::pair{396u, 484u}, {200, 100}, {64, 300}}) {
      surfaces_.push_back(driver.allocate(width, height));
      for (u32 y = 0; y < height; ++y)
        for (u32 x = 0; x < width; ++x) surfaces_.back().pixel(x, y) = static_cast<u32>(random_());
    }
    if (is_external_) plug();
    if (counts_wear_) driver.start_burn_in_tracking();
    if (!options.is_busy) return;
    chip.delay_interrupts([this] { return pick(100) * soc::kMicrosecond; });
    driver.link.before_answer = [this] {
      if (chance(4)) session.run_for(pick(30) * soc::kMillisecond);
    };
  }

  void perform_random_action() {
    u32 all = 0;
    for (const Action& action : kActions) all += action.weight;
    u32 sleep_with_panel_on = pick(all);
    for (const Action& action : kActions) {
      if (sleep_with_panel_on < action.weight) return perform(action);
      sleep_with_panel_on -= action.weight;
    }
  }
  // Performs each action once, so that objects created on first use do not count as leaks later.
  void perform_all_actions() {
    for (const bool is_normal : {true, false}) {
      set(GXV::RuntimeProperty::enableNormalMode, is_normal);
      for (const Action& action : kActions) perform(action);
    }
  }
  void pause() {
    constexpr soc::Time kMaxSize[] = {30 * soc::kMicrosecond,
                                      soc::kMillisecond,
                                      soc::DisplayPipe::kFramePeriod,
                                      soc::DisplayPipe::kFramePeriod,
                                      4 * soc::DisplayPipe::kFramePeriod,
                                      soc::kSecond};
    session.run_for(random_() % kMaxSize[pick(std::size(kMaxSize))]);
  }

  // Ends all activity and waits until a last picture is shown.
  void settle() {
    log_action("settle");
    is_active_ = false;
    set(GXV::RuntimeProperty::enableAOT, false);
    if (is_external_) plug();
    if (panel_ && !is_external_) {
      reconnect_panel_sessions();
      static_cast<void>(panel_->set_power(has_panel_power_ = true));
      static_cast<void>(panel_->start());
      reconnect_panel_sessions();
    }
    while (!unready_.empty()) signal();
    driver.enable(true);
    driver.switch_power(true);
    for (const u32 swap : started_) driver.link.call(host_calls::cancel_temp_swap, swap);
    started_.clear();
    show_last();
    session.run_for(soc::kSecond);
    check_reports();
    if (!panel.protocol_errors.empty())
      throw std::runtime_error("the panel's mistake: " + panel.protocol_errors[0]);
    is_active_ = true;
  }

  std::string action_log() const {
    std::string text;
    for (const std::string& action : action_log_) text += action + "\n";
    return text;
  }
  u64 free_memory() {
    if (!session.refresh_reports()) throw std::runtime_error("the image sends no reports");
    const auto channels = session.io_reports.channels();
    return std::ranges::find(channels, "Free heap", &ReportChannel::name)->elements.at(0).value;
  }

 private:
  struct Action {
    const char* name;
    u32 weight;
    void (RandomHost::*perform)();
  };
  static const Action kActions[16];

  void perform(const Action& action) {
    log_action(action.name);
    (this->*action.perform)();
  }

  u32 pick(std::size_t count) { return static_cast<u32>(random_() % count); }
  bool chance(u32 of) { return pick(of) == 0; }
  void log_action(const std::string& action) {
    action_log_.push_back(seconds(chip.now()) + " " + action);
    if (action_log_.size() > 30) action_log_.pop_front();
  }
  void set(GXV::RuntimeProperty id, bool on) {
    driver.link.call(host_calls::set_boolean, static_cast<u32>(id), on);
  }
  u32 next_swap() {
    const SwapClient client{.value = 1 + pick(2)};
    u32 id = 0;
    SwapClient context = client;
    driver.link.call(host_calls::swap_start, &id, &context);
    return id;
  }

  void show_last() {
    const u32 last = next_swap();
    const DisplayDriver::Layer none{.is_removed = true};
    if (driver.submit(last, {{surfaces_[0]}, none, none, none}, pick(0xFFFFFF)) != CallStatus())
      throw std::runtime_error("the last swap is refused");
    submitted_.insert(last);
    if (!driver.wait(last, 20 * soc::kSecond).is_shown)
      throw std::runtime_error("the last swap is not shown");
  }
  void check_reports() {
    for (const u32 swap : submitted_)
      if (!driver.completions.erase(swap)) throw std::runtime_error(print("nobody tells of %u", swap));
    if (!driver.completions.empty()) throw std::runtime_error("swaps are reported that were refused");
    submitted_.clear();
  }

  void show() {
    const u32 id = next_swap();
    if (chance(10)) {
      started_.insert(id);
      return;
    }
    GXVSwap swap{.swap_id = id, .enabled = kSwapHasBackgroundColour, .colour = pick(5)};
    if (chance(5)) swap.presentation_time = chip.ticks() + pick(10'000'000);
    swap.is_droppable = chance(5);
    swap.is_immediate = chance(10);
    swap.goes_first = chance(20);
    if (chance(30)) swap.intent = kFrameForIdleCache;
    std::vector<DisplayDriver::Layer> layers(pick(4));
    bool is_ready = true;
    for (auto& layer : layers) {
      if (chance(2))
        layer = {.surface = surfaces_[pick(surfaces_.size())], .is_ready = !chance(8)};
      else
        layer.is_removed = chance(2);
      is_ready &= layer.is_ready;
    }
    log_action(print("  swap %u, at %lu, %d%d%d", id, +swap.presentation_time, swap.is_droppable,
                     swap.is_immediate, is_ready));
    if (driver.submit(swap, layers) != CallStatus()) return;
    submitted_.insert(id);
    if (!is_ready) unready_.insert(id);
  }
  u32 any(const std::set<u32>& swaps) {
    return swaps.empty() ? 0 : *std::next(swaps.begin(), pick(swaps.size()));
  }
  void cancel() {
    switch (pick(4)) {
      case 0: driver.link.call(host_calls::cancel_swap, any(submitted_)); break;
      case 1: driver.link.call(host_calls::cancel_swap, any(started_)); break;
      case 2: driver.link.call(host_calls::cancel_swaps_from, chip.ticks() + pick(10'000'000)); break;
      default:
        SwapClient client{.value = 1 + pick(2)};
        driver.link.call(host_calls::drop_client_swaps_gated, &client);
    }
  }
  void signal() {
    const u32 swap = any(unready_);
    for (u32 layer = 0; swap && layer < kSwapLayerCount; ++layer)
      driver.link.call(host_calls::swap_signal, swap, layer);
    unready_.erase(swap);
  }
  void switch_power() {
    const bool on = !chance(3);
    log_action(on ? "  on" : "  off");
    driver.switch_power(has_panel_power_ = on);
  }
  void switch_display() { driver.enable(!chance(3)); }
  void change_mode() { set(GXV::RuntimeProperty::enableNormalMode, chance(2)); }
  void switch_always_on() {  // the panel refreshes itself while it is in always-on mode, if it supports this
    if (!is_external_) set(GXV::RuntimeProperty::enableAOT, chance(2));
  }
  void change_brightness() {
    if (!panel_) panel_.emplace(*this);
    static_cast<void>(panel_->ramp_brightness(2 + pick(1000), pick(3000) / 1000.0));
  }
  // Controls the panel directly, without the framebuffer. This can open interfaces of the panel's link, which only
  // `reconnect_panel_sessions` closes. They must be closed before the panel's services can stop.
  void control_panel_directly() {
    if (is_external_) return;
    if (!panel_) panel_.emplace(*this);
    // The panel's link disappears soon after the panel has lost its power.
    const bool has_link = has_panel_power_ && AvSession::find(sessions(41), "pyxav-video-interface-zorc");
    const u32 step = pick(has_link ? 7 : 4);
    log_action(print("  step %u", step));
    switch (step) {
      case 0:
      case 1: ignore(panel_->set_power(has_panel_power_ = step == 1)); break;
      case 2: panel_->wake(); break;
      case 3:
        reconnect_panel_sessions();
        panel_->sleep();
        // The panel's link disappears soon after the answer.
        session.run_until([this] { return !AvSession::find(sessions(41), "pyxav-video-interface-zorc"); });
        break;
      case 4: ignore(panel_->stop()); break;
      default: ignore(panel_->start());
    }
  }
  void reconnect_panel_sessions() {
    sessions(41).disconnect();
    sessions(41).connect();
  }
  void change_setting() {
    driver.link.call(host_calls::setProp, static_cast<u32>(GXV::RuntimeProperty::brightnessCorrection),
                     0x4000 + pick(0xC000));
  }
  void reset_pipe() {
    constexpr u32 kPipe = 20, kNeedsReset = 16;
    if (pipe.controller.is_in_normal_mode()) pipe.controller.send_event(kPipe, kNeedsReset);
  }
  void lose_frame() {
    if (!pipe.controller.is_in_normal_mode()) return;
    pipe.controller.drops_next_frame = true;
    session.run_for(pick(40) * soc::kMillisecond);
    pipe.controller.drops_next_frame = false;
    set(GXV::RuntimeProperty::enableNormalMode, false);
  }
  void plug(bool on = true) {
    constexpr u32 kWake = 10, kSleep = 11, kTiming = 1000 + 396;
    AvSession(sessions(36), "pyxav-controller-zorc", 1).command(on ? kWake : kSleep, 16);
    session.run_for(on ? soc::kSecond / 10 : pick(100) * soc::kMillisecond);
    if (!on) return;
    const auto colour = driver.registry.shown.at("ColorElements").members.at(0)["ID"].number;
    driver.link.call(host_calls::set_digital_out_mode, static_cast<u32>(colour), kTiming);
  }
  void plug_or_unplug() {
    if (is_external_) plug(chance(2));
  }
  // Lets the coprocessor sleep while its panel stays on.
  void sleep_with_panel_on() {
    session.management.request_power(KSQ_POWER_SLEEP);
    if (!session.run_until([&] { return chip.core.is_off(); }, 5 * soc::kSecond))
      throw std::runtime_error("the coprocessor does not sleep");
    session.run_for(pick(1000) * soc::kMillisecond);
    chip.start(chip::kRamAddress);
    if (!session.run_until(session.is_up)) throw std::runtime_error("the coprocessor does not come back");
  }
  void sleep() {
    const auto reach = [&](u32 state) {
      session.management.set_host_power_state(state);
      if (!session.run_until([&] { return session.management.host_power_state() == state; },
                             5 * soc::kSecond))
        throw std::runtime_error("the host's power is not noted");
    };
    driver.link.call(host_calls::quiesce, false);
    reach(KSQ_POWER_SLEEP);
    session.run_for(pick(3000) * soc::kMillisecond);
    reach(KSQ_POWER_ON);
  }
  void restart() {
    driver.link.call(host_calls::stop);
    if (chance(2)) ignore(boot_loader.request(kBootSetPower, BootPowerSetting{true}));
    if (chance(2)) ignore(boot_loader.request(kBootSetSurface, boot_loader.describe(surfaces_[0])));
    session.run_for(pick(20) * soc::kMillisecond);
    driver.connect_host_driver();
    if (counts_wear_) driver.start_burn_in_tracking();  // each driver must send the history
  }

  const bool is_external_, counts_wear_;
  std::mt19937 random_;
  // Whether the host also sends requests; otherwise it only answers the firmware's calls.
  bool is_active_ = true;
  std::vector<Surface> surfaces_;
  std::set<u32> started_, submitted_, unready_;
  std::optional<PanelDriver> panel_;
  bool has_panel_power_ = true;
  std::deque<std::string> action_log_;
};

constexpr RandomHost::Action RandomHost::kActions[] = {{"show", 60, &RandomHost::show},
                                                       {"cancel", 8, &RandomHost::cancel},
                                                       {"signal", 8, &RandomHost::signal},
                                                       {"power", 6, &RandomHost::switch_power},
                                                       {"display", 4, &RandomHost::switch_display},
                                                       {"mode", 6, &RandomHost::change_mode},
                                                       {"always on", 3, &RandomHost::switch_always_on},
                                                       {"brightness", 3, &RandomHost::change_brightness},
                                                       {"setting", 3, &RandomHost::change_setting},
                                                       {"panel", 8, &RandomHost::control_panel_directly},
                                                       {"reset", 1, &RandomHost::reset_pipe},
                                                       {"plug", 3, &RandomHost::plug_or_unplug},
                                                       {"lose", 1, &RandomHost::lose_frame},
                                                       {"sleep", 2, &RandomHost::sleep},
                                                       {"rest", 1, &RandomHost::sleep_with_panel_on},
                                                       {"restart", 1, &RandomHost::restart}};

}  // namespace host
