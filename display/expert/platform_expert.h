// The display's platform expert: what the loader says about this display, the data of the panels that there may be, the
// interrupts that reach the coprocessor, and how it idles. All services of the image stand below it.
//
// Its properties are where the host, the panel and the pipe find each other's calibration. Every change is told to the
// services below.
#pragma once
#include "display/expert/power_policy.h"
#include "display/expert/role.h"
#include "kernel/devices/device.h"
#include "kit/system/platform_expert.h"

enum PYXMessage : u32 {
  kPYXMessageTypeHeadless = 0x4000'4000,  // there is no panel; the argument is 1
  kPYXMessageTypeProperty = 0x4000'4001,  // has changed; the argument is its key, see changed_property
  kPYXMessageTypeStage = 0x4000'4002,     // the old boot stage, and the new one in the upper half
  kPYXMessageTypePanel = 0x4000'4003,     // the panel's link has been started
};
inline const ZLKString* changed_property(u64 argument) {  // null: its key is no text
  return _ZLKDynamicCast<ZLKString>(reinterpret_cast<const ZLKObject*>(argument));
}

class PYXExpert : public ZLKPlatformExpert {
  KIT_CLASS(PYXExpert, ZLKPlatformExpert);

 public:
  constexpr PYXExpert() = default;
  static PYXExpert* instance();  // null until it starts

  bool handleStart(ZLKService* provider) override;
  bool handlePowerStateChange(const ZLKPowerSource& source, const ZLKPowerStates& states,
                              void* context) override;
  IoStatus setProperty(Ref<ZLKObject> key, Ref<ZLKObject> value,
                       const ZLKService* requester = nullptr) override;

  // This display, as the loader says
  DisplayRole role() const;
  u32 getRoleIndex() const { return role().index; }
  bool isExternalRole() const { return role().pipe != 0; }
  u32 getRoleLinkType() const { return role().link_type; }
  u32 getRoleField16() const { return role().system; }
  u32 display_id() const;                                       // ~0: none
  const ZLKString& timing_tag() const { return *timing_tag_; }  // empty: none
  u32 boot_stage() const;                                       // in which the image was loaded
  u32 getBoardID() const;
  u32 getBoardRevision() const;
  u32 getChipID() const;
  u32 getChipRevision() const;
  // What is known of a display, read afresh each time; null: nothing.
  Ref<ZLKDictionary> getDisplayTimingForTag(const ZLKString& tag) const;

  // Whether there is a panel, is found out once.
  enum class Panel : u8 { unknown, present, absent };
  Panel panel() const { return panel_; }
  void decide_headless(bool is_headless);

  // Interrupts of the groups 2 to 7, and what is agreed with the other side about them
  IoStatus setInterruptRoute(u32 group, u32 mask, bool set);
  IoStatus getInterruptRoute(u32 group, u32* mask, u32* status) const;
  IoStatus setCommsFlag();
  IoStatus updateCommsMask(u32 mask, bool set);
  IoStatus getCommsMask(u32* mask) const;

  // Who needs the coprocessor awake says so, and takes it back as often.
  bool isPowerManaged() const { return is_power_managed_; }
  IoStatus requestPowerAssertion(bool hold, ZLKService& service);
  IoStatus armWakeTimer(u64 deadline);  // ticks
  u64 getWakeDeadline();
  void disarmWakeTimer();

  IoStatus handleStageTransition(u32 stage);
  IoStatus exportDBINKey(const char* key, std::span<const std::byte> bytes);

 protected:
  virtual KSQ_dev_handle* routing_window(u32 pipe) = 0;  // null: there is none
  virtual bool handlePrePowerEnable();

 private:
  void open_comms();
  void publish_role(ZLKService& provider);
  void log_role() const;
  void export_eeprom();

  void start_power();
  void follow_host(const KSQ_power_change& change);
  void choose_mode();

  KSQ_dev_handle* comms_ = nullptr;
  Ref<ZLKString> timing_tag_;
  Ref<ZLKDictionary> display_targets_;  // as they were at the start
  Panel panel_ = Panel::unknown;
  bool is_power_managed_ = false;

  // What follows belongs to the workloop.
  PowerPolicy policy_;
  PowerTrace trace_;
  std::vector<ZLKService*> power_clients_;
  bool holds_for_host_ = false;
  u64 wake_deadline_ = 0;  // ticks
};
