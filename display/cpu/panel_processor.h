// The small processor that analyses the picture for the pixel compensation.
#pragma once
#include "display/blocks/dimming/pixel_compensation.h"
#include "display/cpu/mailbox_handler.h"

namespace GXV {

class PanelProcessor final : public UPBlock_PCC_v1::Processor, PropertyOwner {
 public:
  explicit PanelProcessor(PipeServices& pipe)
      : controller_(pipe.stream), logs_(pipe.properties, *this, false) {}

  void did_boot();
  GXVStatus set_power(bool on) override;
  void run() override { controller_.set_state(M3Hal_v1::State::running, true); }

 private:
  GXVStatus on_property_changed(RuntimeProperty, bool) override;

  PCCM3Hal_v1 controller_;
  Ref<PCCMailboxHandler> mailboxes_;
  Property<RuntimeProperty::enablePCCLogs> logs_;
};

}  // namespace GXV
