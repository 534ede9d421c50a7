// Software power domains: parts of the chip that are powered while at least one user has enabled them. They are
// switched with bits of a control register that several domains may share.
#pragma once
#include "kernel/devices/device.h"
#include "kernel/scheduler/lock.h"
#include "kernel/time/timer.h"

// Settings that the image defines. Times are in microseconds.
struct PowerDomainSettings {
  u64 control_offset = 0;
  u32 on_mask = 0;  // bits of the control register that are set while the domain is enabled

  // The register that shows whether the domain is ready. Mask 0: there is no such register.
  RegisterWindow status_window{};
  u64 status_offset = 0;
  u32 status_mask = 0, ready_value = 0;
  u64 poll_interval = 0;  // time between two checks of the status

  u64 ramp_delay = 0;           // time from switching on until the domain is ready
  bool ready_while_on = false;  // counts as ready at once while the coprocessor's power state is "on"
  // Keeps the transient window open while the domain is in use, so that the host's memory stays cacheable, see
  // KSQ_MC_TRANSIENT in mc.h. Users must then enable the domain with enable_and_wait() or enable_and_call(), since
  // enable() does not open the window.
  bool transient_window = false;

  // Limits that stop the image when they are exceeded. 0: no limit.
  u64 on_time_limit = 0;
  u32 duty_limit = 0;  // maximum share of time that the domain is enabled, in percent
  const char* name = "dev";
};

struct PowerDomain : KSQ_dev_handle, PowerDomainSettings {
  // Notifies a user that waits for the domain in the background. Must stay valid until the function is called.
  struct Completion {
    void (*function)(void* argument);
    void* argument;
    PowerDomain* domain;
    _ksq_timer_call next_poll;
  };

  constexpr PowerDomain(const RegisterWindow& control, const PowerDomainSettings& settings);

  KSQ_status start(PowerDomain* parent = nullptr);  // a domain shares its parent's lock
  KSQ_status control(u32 selector, u64 argument, void* result);

  // enable() and release() count the domain's users. A forced change takes effect at once and does not change the
  // count.
  void enable(bool forced = false);
  void release(bool forced = false);
  void enable_and_wait(bool forced = false);  // waits actively, for code that must not sleep
  // `completion->function` may be called in interrupt context.
  void enable_and_call(Completion* completion, bool forced = false);

  bool is_enabled() const;
  bool is_ready() const;
  KSQ_status read_status(u32* value) const;  // KSQ_ST_UNKNOWN_STATE: the domain has no status register
  void set_watchdog_enabled(bool on);

 private:
  void switch_on();
  void switch_off();
  void set_control_bits(bool on);
  void poll_ready(Completion* completion);
  void set_ready() { ready_ = true; }
  [[noreturn]] void abort_on_switch_timeout();

  _ksq_lock own_lock_;
  _ksq_lock* lock_ = nullptr;  // protects the count; shared by a chain of domains
  u32 count_ = 0;
  volatile bool ready_ = false;
  bool watched_ = false;
  u64 changed_at_ = 0, on_time_ = 0, off_time_ = 0;
  _ksq_timer_call ramp_, limit_;
};
// The argument `result` of PowerDomain::control() acts as a flag: if it is not null, the domain is switched without
// counting its users.
enum KSQ_power_domain_selector : u32 {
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
