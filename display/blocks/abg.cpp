#include "display/blocks/abg.h"

namespace GXV {
namespace {
constexpr u32 kSmallTableRegister = 0xA001C, kLargeTableRegister = 0xA0200;
}  // namespace

bool UPBlock_ABG::did_boot() {
  if (pipe.is_bypassed || pipe.is_headless) return true;
  tables_ = std::make_unique<SavedTables>();
  tables_->control = stream.read<Control>().word;
  stream.read(kSmallTableRegister, tables_->small_table);
  stream.read(kLargeTableRegister, tables_->large_table);
  is_requested_.reset(true);
  return true;
}

void UPBlock_ABG::did_stop() {
  if (!is_available()) return;
  stream.write(Control{0});
  is_enabled_ = false;
}

void UPBlock_ABG::mark_all_registers_dirty() {
  needs_tables_ = true;
  UPBlock::mark_all_registers_dirty();
}

GXVStatus UPBlock_ABG::program_frame(const SwapRequest&, bool is_passthrough) {
  if (!is_available()) return GXV_OK;
  const bool enables = is_requested_ && !is_passthrough;
  if (enables == is_enabled_ && !settings_changed) return GXV_OK;
  is_enabled_ = enables;
  settings_changed = false;
  Control control{enables ? tables_->control : 0};
  control.enabled = enables;
  stream.write(control);
  if (enables && std::exchange(needs_tables_, false)) {
    stream.write(kSmallTableRegister, tables_->small_table);
    stream.writeDirect(kLargeTableRegister, tables_->large_table);
  }
  return GXV_OK;
}

bool UPBlock_ABG::is_ready(ActiveRegion&) {
  return !is_available() || (!settings_changed && !(needs_tables_ && is_requested_));
}

GXVStatus UPBlock_ABG::on_property_changed(RuntimeProperty id, bool is_new) {
  if (is_new && is_requested_ && !is_available()) return GXV_UNSUPPORTED;
  return UPBlock::on_property_changed(id, is_new);
}

}  // namespace GXV
