// The platform expert of the display. It provides the loader's data about this display, data of the possible panels,
// the routing of interrupts, and the idle mode of the coprocessor. All other services of the image are located below
// it.
//
// The host, the panel and the pipe exchange calibration data through the properties of the platform expert, which
// notifies the services below it of every change.
#pragma once
#include "display/expert/interrupt_routes.h"
#include "display/expert/power_policy.h"
#include "display/expert/role.h"
#include "kernel/devices/device.h"
#include "kit/system/platform_expert.h"

enum PYXMessage : u32 {
  kPYXMessageTypeHeadless = 0x4000'4000,  // there is no panel; the argument is 1
  // A property has changed; the argument is its key, see `changed_property`.
  kPYXMessageTypeProperty = 0x4000'4001,
  // The argument contains the old boot stage, and the new one in the upper half.
  kPYXMessageTypeBootStage = 0x4000'4002,
  kPYXMessageTypePanel = 0x4000'4003,  // the panel's link has been started
};
inline const ZLKString* changed_property(u64 argument) {  // null if the key is not a text
  return _ZLKDynamicCast<ZLKString>(reinterpret_cast<const ZLKObject*>(argument));
}

class PYXExpert : public ZLKPlatformExpert {
  KIT_CLASS(PYXExpert, ZLKPlatformExpert);

 public:
  constexpr PYXExpert() = default;
  static PYXExpert* instance();  // null until it has started

  bool handleStart(ZLKService* provider) override;
  bool handlePowerStateChange(const ZLKPowerSource& source, const ZLKPowerStates& states,
                              void* context) override;
  IoStatus setProperty(Ref<ZLKObject> key, Ref<ZLKObject> value,
                       const ZLKService* requester = nullptr) override;

  // This display, as specified by the loader
  DisplayRole role() const;
  u32 getRoleIndex() const { return role().index; }
  bool isExternalRole() const { return role().pipe != 0; }
  u32 getRoleLinkType() const { return role().link_type; }
  u32 getRoleField16() const { return role().system; }
  u32 display_id() const;                                       // returns ~0 if there is no display
  const ZLKString& timing_tag() const { return *timing_tag_; }  // empty if there is no tag
  u32 boot_stage() const;  // stage of the host's start in which this image was loaded; 1: by the boot loader
  u32 getBoardID() const;
  u32 getBoardRevision() const;
  u32 getChipID() const;
  u32 getChipRevision() const;
  // Returns the data of the panel that has this tag, or null if no panel has it.
  Ref<ZLKDictionary> getDisplayTimingForTag(const ZLKString& tag) const;

  // Whether there is a panel. The first call of `set_headless` determines this; later calls are ignored.
  enum class PanelPresence : u8 { unknown, present, absent };
  PanelPresence panel() const { return panel_; }
  void set_headless(bool is_headless);

  // Access the registers that select which interrupts reach this coprocessor (groups 2 to 7), and the flag and mask for
  // the communication with other processors.
  IoStatus setInterruptRoute(u32 group, u32 mask, bool set);
  IoStatus getInterruptRoute(u32 group, u32* mask, u32* status) const;
  IoStatus setCommsFlag();
  IoStatus updateCommsMask(u32 mask, bool set);
  IoStatus getCommsMask(u32* mask) const;

  // Services that need the coprocessor hold a power assertion. Each call with `hold` must be followed by a release.
  bool isPowerManaged() const { return is_power_managed_; }
  IoStatus requestPowerAssertion(bool hold, ZLKService& service);
  IoStatus armWakeTimer(u64 deadline);  // `deadline` is in ticks
  u64 getWakeDeadline();
  void disarmWakeTimer();

  IoStatus handleStageTransition(u32 stage);
  IoStatus exportDBINKey(const char* key, std::span<const std::byte> bytes);

 protected:
  // Returns the registers that route the pipe's interrupts, or null if the chip has no such pipe.
  virtual KSQ_dev_handle* interrupt_routing_registers(u32 pipe) = 0;
  virtual bool handlePrePowerEnable();

 private:
  void map_comms_window();
  void publish_role(ZLKService& provider);
  void log_display_role() const;
  void export_eeprom();

  void start_power_management();
  void handle_host_power_change(const KSQ_power_change& change);
  void choose_platform_mode();

  KSQ_dev_handle* comms_ = nullptr;
  InterruptRoutes routes_;
  Ref<ZLKString> timing_tag_;
  Ref<ZLKDictionary> display_targets_;  // possible panels, as they were known at the start
  PanelPresence panel_ = PanelPresence::unknown;
  bool is_power_managed_ = false;

  // The members below are protected by the workloop.
  PowerPolicy policy_;
  PowerTrace trace_;
  std::vector<ZLKService*> power_clients_;
  bool holds_for_host_ = false;
  u64 wake_deadline_ = 0;  // time at which the wake timer expires, in ticks
};
