// image: dispfw/devices.cpp
// Runs the scenario that the test selects on the kernel's device drivers. Reports the results to the test through the
// registers of a simulated device, the probe (tests/probe.h).
#include "display/platform/devices.h"
#include "kernel/core/interrupts.h"
#include "kernel/devices/interrupt_lines.h"
#include "kernel/platform/devices.h"
#include "kernel/platform/platform.h"
#include "kernel/threads/terminator.h"
#include "kernel/trace/pulvo.h"
#include "tests/devices/words.h"
#include "tests/probe.h"

namespace {
void serve(void* line) { report(kServe, reinterpret_cast<u64>(line)); }

_ksq_timer_call enable_again{.callback = [](void*) { ignore(KSQ_interrupt_enable(kShyLine)); }};
void handle_shy_line(void* line) {
  serve(line);
  ignore(KSQ_interrupt_disable(kShyLine));
  KSQ_timer_call_after(&enable_again, 1000);
}

void use_lines() {
  for (const u32 line : kLines) {
    KSQ_interrupt_attach(line, serve, reinterpret_cast<void*>(u64{line}));
    ignore(KSQ_interrupt_enable(line));
  }
  KSQ_interrupt_attach(kShyLine, handle_shy_line, reinterpret_cast<void*>(u64{kShyLine}));
  ignore(KSQ_interrupt_enable(kShyLine));
}

_ksq_timer_call calls[std::size(kDelays)], periodic;
void use_timers() {
  for (u64 i = 0; i < std::size(kDelays); ++i) {
    calls[i].callback = [](void* index) { report(kExpired, reinterpret_cast<u64>(index)); };
    calls[i].argument = reinterpret_cast<void*>(i);
    const InterruptGuard off;  // no interrupt between reading the time and reporting it
    report(kArmed, i);
    KSQ_timer_call_after(&calls[i], kDelays[i]);
  }
  periodic.callback = [](void*) {
    static u32 runs;
    report(kPeriod, ++runs);
    if (runs == kPeriods) KSQ_timer_cancel(&periodic);
  };
  report(kPeriod);
  KSQ_timer_call_every(&periodic, kPeriodLength);
}

MailboxMessage message{0, 60};
void send(Mailbox& mailbox, u32 timeout) { report(kStatus, _ksq_mailbox_send(&mailbox, &message, timeout)); }
void send_in_time(void* mailbox) { send(*static_cast<Mailbox*>(mailbox), KSQ_WAIT_FOREVER); }

void fill(Mailbox& mailbox) {
  for (; message.payload < kMessages; ++message.payload)
    if (_ksq_mailbox_send(&mailbox, &message, 0) != KSQ_ST_OK) return;
  send(mailbox, 0);
  send(mailbox, kShortWait);
  ignore(KSQ_terminator_thread_init());
  KSQ_thread_create("second sender", send_in_time, &mailbox, nullptr, 2048, 16);
  report(kReady);
  send_in_time(&mailbox);
}

_ksq_semaphore semaphore;
void wait_for_wake_up(void*) {
  for (;;) {
    ignore(KSQ_semaphore_wait(&semaphore));
    report(kThread);
  }
}
void use_thread() {
  KSQ_thread_create("woken", wait_for_wake_up, nullptr, nullptr, 2048, 40);
  KSQ_interrupt_attach(
      kLines[0],
      [](void* line) {
        serve(line);
        ignore(KSQ_semaphore_signal(&semaphore));
      },
      reinterpret_cast<void*>(u64{kLines[0]}));
  ignore(KSQ_interrupt_enable(kLines[0]));
}

template <typename Action>
void measure(Action action) {
  report(kBefore);
  action();
  report(kAfter);
}
void show_costs() {
  KSQ_timer_call_after(&periodic, 1000);
  KSQ_timer_cancel(&periodic);
  measure([] { KSQ_timer_call_after(&periodic, 1000); });
  measure([] { KSQ_timer_cancel(&periodic); });
  measure([] { KSQ_timebase_get_time(&KSQ_DEV_TIMEBASE); });
}
}  // namespace

int main() {
  if (KSQ_dev_platform.start() != KSQ_ST_OK) return 1;
  // Stops counting the time of each thread, which would slow down the measured operations.
  _ksq_pulvo_account(false);
  KSQ_enable_all_interrupts();
  KSQ_thread_create("main", nullptr, nullptr, nullptr, 0, 15);
  switch (scenario<Scenario>()) {
    case Scenario::lines: use_lines(); break;
    case Scenario::timers: use_timers(); break;
    case Scenario::full_host: fill(KSQ_DEV_WRAPPER_OUTBOX); break;
    case Scenario::full_peer:
      if (KSQ_dev_wrapper_iop_outbox2.start() == KSQ_ST_OK) fill(KSQ_dev_wrapper_iop_outbox2);
      break;
    case Scenario::wake_up: use_thread(); break;
    case Scenario::costs: show_costs(); break;
  }
  report(kReady, 1);
  for (;;) asm volatile("wfi");
}
