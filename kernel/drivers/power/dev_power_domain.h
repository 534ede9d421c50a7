// Software power domains: parts of the chip that are powered while somebody has them enabled. They are told so through
// bits of a control register, which domains may share.
#pragma once
#include "kernel/devices/device.h"
#include "kernel/scheduler/lock.h"
#include "kernel/time/timer.h"

// What an image declares. Times are microseconds.
struct PowerDomainSettings {
  u64 control_offset = 0;
  u32 on_mask = 0;  // bits of the control register that are set while the domain is enabled

  // Where the chip shows that the domain is ready. Mask 0: nowhere.
  RegisterWindow status_window{};
  u64 status_offset = 0;
  u32 status_mask = 0, ready_value = 0;
  u64 poll_interval = 0;  // between two looks at it

  u64 ramp_delay = 0;             // so long after it was switched on, the domain counts as ready
  bool ready_while_on = false;    // it counts as ready at once while the coprocessor's power state is "on"
  bool transient_window = false;  // its users wait for it, and meanwhile transient memory is cacheable

  // Watchdogs, which stop the image. 0: no limit.
  u64 on_time_limit = 0;
  u32 duty_limit = 0;  // percent of the time that the domain may be enabled
  const char* name = "dev";
};

struct PowerDomain : KSQ_dev_handle, PowerDomainSettings {
  // Who waits for a domain in the background; his until he is called.
  struct Completion {
    void (*function)(void* argument);
    void* argument;
    PowerDomain* domain;
    _ksq_timer_call next_look;
  };

  constexpr PowerDomain(const RegisterWindow& control, const PowerDomainSettings& settings);

  KSQ_status start(PowerDomain* parent = nullptr);  // they share a lock
  KSQ_status control(u32 selector, u64 argument, void* result);

  // These are counted. A forced change acts at once and leaves the count alone.
  void enable(bool forced = false);
  void release(bool forced = false);
  void enable_and_wait(bool forced = false);
  void enable_and_call(Completion* completion, bool forced = false);  // perhaps in interrupt context

  bool is_enabled() const;
  bool is_ready() const;
  KSQ_status read_status(u32* value) const;  // KSQ_ST_UNKNOWN_STATE: the chip does not show it
  void set_watched(bool on);

 private:
  void switch_on();
  void switch_off();
  void set_control_bits(bool on);
  void look_again(Completion* completion);
  void become_ready() { ready_ = true; }
  [[noreturn]] void stop_after_limit();

  _ksq_lock own_lock_;
  _ksq_lock* lock_ = nullptr;  // guards the count; the first domain's in a chain
  u32 count_ = 0;
  volatile bool ready_ = false;
  bool watched_ = false;
  u64 changed_at_ = 0, on_time_ = 0, off_time_ = 0;
  _ksq_timer_call ramp_, limit_;
};
enum KSQ_power_domain_selector : u32 {  // a result that is not null forces the change
  KSQ_DOMAIN_ENABLE = 20,
  KSQ_DOMAIN_RELEASE = 21,
  KSQ_DOMAIN_WATCH = 22,
  KSQ_DOMAIN_IS_READY = 24,
  KSQ_DOMAIN_ENABLE_AND_CALL = 25,
  KSQ_DOMAIN_ENABLE_AND_WAIT = 27,
  KSQ_DOMAIN_IS_ENABLED = 30,
  KSQ_DOMAIN_READ_STATUS = 31,
};

extern const KSQ_dev_method kPowerDomainMethods[1];
constexpr PowerDomain::PowerDomain(const RegisterWindow& control, const PowerDomainSettings& settings)
    : KSQ_dev_handle(control, kPowerDomainMethods), PowerDomainSettings(settings) {}
