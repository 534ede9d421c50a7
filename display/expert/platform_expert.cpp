#include "display/expert/platform_expert.h"

#include "display/platform/devices.h"
#include "display/platform/patches.h"
#include "kernel/host/management.h"
#include "kernel/image/patches.h"
#include "kit/log.h"
#include "kit/objects/unserialize.h"

namespace {
constinit PYXExpert* expert = nullptr;
}

PYXExpert* PYXExpert::instance() { return expert; }

DisplayRole PYXExpert::role() const { return {display_patch_role.read()}; }
u32 PYXExpert::display_id() const { return display_patch_id.read(); }
u32 PYXExpert::boot_stage() const { return display_patch_boot_stage.read(); }
u32 PYXExpert::getBoardID() const { return display_patch_board_id.read(); }
u32 PYXExpert::getBoardRevision() const { return display_patch_board_revision.read(); }
u32 PYXExpert::getChipID() const { return __ksq_patch_KSQ_soc.read(); }
u32 PYXExpert::getChipRevision() const { return __ksq_patch_KSQ_soc_revision.read(); }

bool PYXExpert::handleStart(ZLKService* provider) {
  expert = this;
  const auto tag = display_patch_timing_tag.read();
  timing_tag_ = ZLKString::withCStringLength(tag.data(), strnlen(tag.data(), tag.size()));
  display_targets_ = _ZLKDynamicCast<ZLKDictionary>(getPropertyByName("DisplayTargets"));
  map_comms_window();
  publish_role(*provider);
  start_power_management();
  KSQ_mgmt_wait_for_services();
  log_display_role();  // the host can read the log now
  return true;
}

void PYXExpert::publish_role(ZLKService& provider) {
  const DisplayRole role = this->role();
  setNumberProperty("PYXRole", role.word);
  setNumberProperty("PYXIndex", role.index);
  setNumberProperty("PYXPort", role.port);
  provider.setNumberProperty("PYXLocation", role.location);
}

void PYXExpert::log_display_role() const {
  const DisplayRole role = this->role();
  const u32 revision = getChipRevision();
  zlk_log(kLogInfo, "_loadedInBootStage: %x", boot_stage());
  zlk_log(kLogInfo, "_displayID: %x", display_id());
  zlk_log(kLogInfo, "_displayTimingTag: %s", timing_tag_->getCStringNoCopy());
  zlk_log(kLogInfo, "ChipID %x ChipRev %c%d", getChipID(), static_cast<int>('A' + (revision >> 4 & 0xF)),
          static_cast<int>(revision & 0xF));
  zlk_log(kLogInfo, "BoardRev 0x%x", getBoardRevision());
  zlk_log(kLogInfo, "PYXRole %x %d %d %d %d", role.word, +role.index, +role.pipe, +role.link_type,
          +role.port);
}

Ref<ZLKDictionary> PYXExpert::getDisplayTimingForTag(const ZLKString& tag) const {
  const auto stored = display_targets_ ? display_targets_->copyObject(tag) : nullptr;
  if (!stored) return nullptr;
  const auto* const data = _ZLKDynamicCast<ZLKData>(stored.get());
  ZLK_ASSERT(data, "data", "getDisplayTimingForTag ZLKData not found");
  const auto timing = _ZLKDynamicCast<ZLKDictionary>(ZLKUnserializeBinary(data->bytes()));
  ZLK_ASSERT(timing, "timing", "getDisplayTimingForTag ZLKDictionary not found");
  return timing;
}

void PYXExpert::set_headless(bool is_headless) {
  if (panel_ != PanelPresence::unknown) return;
  panel_ = is_headless ? PanelPresence::absent : PanelPresence::present;
  zlk_log(kLogServiceTree, "setHeadless = %u", is_headless);
  if (is_headless) send_to_all(kChildren, kPYXMessageTypeHeadless, 1);
}

IoStatus PYXExpert::setProperty(Ref<ZLKObject> key, Ref<ZLKObject> value, const ZLKService* requester) {
  ignore(ZLKPlatformExpert::setProperty(key, std::move(value), requester));
  send_to_all(kChildren, kPYXMessageTypeProperty, reinterpret_cast<u64>(key.get()));
  if (key->isEqualTo(ZLKString("display-eeprom-compensation"))) export_eeprom();
  return IoStatus::ok;
}

IoStatus PYXExpert::handleStageTransition(u32 stage) {
  zlk_log(kLogInfo, "Received notification of stage transition %d -> %d", boot_stage(), stage & 0xFFFF);
  send_to_all(kChildren, kPYXMessageTypeBootStage, boot_stage() | stage << 16);
  return IoStatus::ok;
}
