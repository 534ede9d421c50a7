// The link to the panel for unit tests: the driver, the models of link and panel, and their interrupts.
#pragma once
// needs: display/dsi kit/work
#include "chip/display.h"
#include "display/dsi/built_in_settings.h"
#include "display/dsi/link.h"
#include "kernel/devices/interrupt_lines.h"
#include "kernel/native/chip.h"
#include "kernel/native/processor.h"
#include "kernel/native/registers.h"
#include "kit/work/interrupt_source.h"
#include "soc/display/dsi.h"

struct NativePanelLink : private PanelLink::Owner {
  NativePanelLink() {
    native_start_threads();
    workloop = ZLKWorkloop::create("link");
    connect(chip::kDsiHostInterrupt, &PanelLink::handle_interrupt);
    connect(chip::kDsiQueueInterrupt, &PanelLink::handle_queue_interrupt);
    using namespace chip;
    link.start(
        *workloop,
        {.host = {kDsiHostAddress, kDsiHostSize, 1},
         .phy = {kDsiPhyAddress, kDsiPhySize, 1},
         .queue = {kDsiQueueAddress, kDsiQueueSize, 1},
         .host_address = static_cast<u32>(kDsiHostAddress),
         .owner = this},
        {.modes = {{&kSmallPanelTiming, &kPanelLinkSettings}, {&kLargePanelTiming, &kPanelLinkSettings}},
         .phy = kPanelPhySettings,
         .version = 3,
         .has_queue = true});
  }
  ~NativePanelLink() {
    for (const auto& source : sources) workloop->removeEventSource(*source);
  }

  void power_on_panel() {
    for (const auto line : {soc::MipiPanel::dvdd, soc::MipiPanel::vdd, soc::MipiPanel::vci}) {
      panel.set(line, true);
      chip.run_for(10 * soc::kMillisecond);
    }
  }

  NativeChip chip;
  soc::MipiPanel panel{chip};
  soc::DsiLink model{chip, panel};
  NativeRegisterWindow host{chip::kDsiHostAddress, 0x1000, model.host},
      phy{chip::kDsiPhyAddress, 0x1000, model.clocks}, queue{chip::kDsiQueueAddress, 0x1000, model.queue};
  Ref<ZLKWorkloop> workloop;
  std::vector<Ref<ZLKInterruptEventSource>> sources;
  PanelLink link;
  bool is_powered = false;
  std::size_t writes_before_routing = 0;  // recorded writes when the routing of the interrupts last changed

 private:
  void set_link_power(bool on) override {
    if (!on) model.power_off();
    is_powered = on;
  }
  void route_link_interrupts(bool) override { writes_before_routing = model.host.writes.size(); }
  void set_link_interrupts(bool on) override {
    for (const auto& source : sources) {
      if (on)
        source->enable();
      else
        source->disable();
    }
  }
  void connect(u32 line, bool (PanelLink::*handle)()) {
    const auto act = [this, line, handle] {
      if ((link.*handle)()) ignore(KSQ_interrupt_enable(line));
    };
    const auto filter = [line] {
      ignore(KSQ_interrupt_disable(line));
      return true;
    };
    sources.push_back(make<ZLKInterruptEventSource>(act, filter, line));
    ignore(workloop->addEventSource(sources.back()));
  }
};
