#include "display/cpu/panel_processor.h"

#include "display/library/log.h"
#include "display/platform/devices.h"
#include "display/platform/gxv_boot_args.h"

namespace GXV {

void PanelProcessor::did_boot() { logs_.reset(gxv_boot_arg("gxv_pcc_logs", false)); }

GXVStatus PanelProcessor::set_power(bool on) {
  if (!mailboxes_) {
    mailboxes_ = make<PCCMailboxHandler>();
    mailboxes_->init(controller_, panel_processor_line);
    mailboxes_->prints = logs_;
  }
  if (!on) {
    controller_.set_state(M3Hal_v1::State::stopped);
    mailboxes_->gate.runAction([&] { mailboxes_->set_enable_gated(false); });
    return GXV_OK;
  }
  controller_.set_state(M3Hal_v1::State::held_in_reset);
  if (const GXVStatus status = controller_.program_mems(false); status != GXV_OK) {
    log_error("%s: program_mems failed with 0x%x\n",
              "GXVStatus GXV::UPBlock_PCC_v1::set_mcpu_power(GXV::VelkoRegisterStream *, bool)",
              static_cast<u32>(status));
    return status;
  }
  mailboxes_->gate.runAction([&] { mailboxes_->set_enable_gated(true); });
  run();
  return GXV_OK;
}

GXVStatus PanelProcessor::on_property_changed(RuntimeProperty, bool) {
  if (mailboxes_) mailboxes_->prints = logs_;
  return GXV_OK;
}

}  // namespace GXV
