#include "kernel/drivers/mailboxes/mailbox.h"

#include <gtest/gtest.h>

#include <functional>
#include <string_view>
#include <vector>

#include "chip/memory_map.h"
#include "kernel/core/interrupts.h"
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/native/clock.h"
#include "kernel/native/interrupts.h"
#include "kernel/native/registers.h"
#include "kernel/native/stopped.h"
#include "kernel/native/threads.h"
#include "kernel/native/timers.h"
#include "kernel/power/power.h"
#include "soc/link.h"

InterruptController KSQ_dev_wrapper_icu;

namespace {
bool irq_level;
std::function<void()> while_waiting;  // called while the driver waits, to simulate other activity
std::vector<std::pair<KSQ_power_callback, void*>> power_callbacks;
void tell(const KSQ_power_change& change) {
  for (const auto& [callback, context] : power_callbacks) callback(context, change);
}

void handle_interrupts() {
  native_interrupts_enabled = false;
  KSQ_dev_wrapper_icu.dispatch(0);
  native_interrupts_enabled = true;
}

void sleep() {
  if (while_waiting) while_waiting();
  if (irq_level)
    handle_interrupts();
  else if (native_is_timer_pending())
    native_expire_next_timer_call();
}
}  // namespace

bool _ksq_is_irq_pending() { return irq_level; }
u32 _ksq_power_state_being_entered() { return KSQ_POWER_ON; }
bool _ksq_power_state_check(u32 state) { return state > KSQ_POWER_NAP; }
KSQ_status _ksq_power_register_sleep_callback(KSQ_power_callback callback, void* context) {
  power_callbacks.emplace_back(callback, context);
  // Simulates a sleep directly after the registration.
  for (const auto& [from, to] : {std::pair{KSQ_POWER_ON, KSQ_POWER_SLEEP}, {KSQ_POWER_SLEEP, KSQ_POWER_ON}})
    callback(context, {.from = from, .to = to, .loses_registers = true});
  return KSQ_ST_OK;
}

namespace {
constexpr u64 kWrapper = 0x3000'0000, kBlock = kWrapper + chip::kMailboxOffset;
constexpr u64 kHostSide = kWrapper + chip::kMailboxHostSideOffset, kPeer = 0x4000'0000,
              kDoorbell = 0x5000'0000;
constexpr std::size_t kDepth = 4;
constexpr u32 kLink = 2;

class MailboxTest : public testing::Test {
 protected:
  MailboxTest() {
    power_callbacks.clear();
    interrupts.irq = [](bool level) { irq_level = level; };
    from_host.on_change = to_host.on_change = block.on_mask_change = [this] {
      interrupts.set_interrupt_line(chip::kInboxInterrupt, block.has_reader_interrupt(0));
      interrupts.set_interrupt_line(chip::kInboxOverflowInterrupt, from_host.has_overflowed());
      interrupts.set_interrupt_line(chip::kOutboxNotFullInterrupt, block.is_writer_interrupt_pending(1));
    };
    KSQ_dev_wrapper_icu.methods = kInterruptControllerMethods;
    KSQ_dev_configure_mmio(&KSQ_dev_wrapper_icu, kWrapper, 0x1000);
    for (KSQ_dev_handle* device : std::initializer_list<KSQ_dev_handle*>{&KSQ_dev_wrapper_icu, &inbox,
                                                                         &outbox, &link_inbox, &link_outbox})
      EXPECT_EQ(_ksq_dev_control(device, KSQ_DEV_INIT), KSQ_ST_OK);
    while_waiting = nullptr;
    native_while_blocked = sleep;
  }

  static KSQ_status send(Mailbox& mailbox, u64 payload, u32 timeout = 0) {
    const MailboxMessage message{payload, 32};
    return _ksq_mailbox_send(&mailbox, &message, timeout);
  }
  static void fill(Mailbox& mailbox) {
    for (u64 i = 1; i <= kDepth; ++i) EXPECT_EQ(send(mailbox, i), KSQ_ST_OK);
  }

  soc::InterruptController interrupts;
  soc::MessageQueue from_host{kDepth}, to_host{kDepth}, first_link{kDepth}, from_peer{kDepth};
  soc::Mailbox block{{&from_host, &to_host, &first_link, &from_peer}}, host_side{{&from_host, &to_host}};
  soc::MailboxPeer host{from_host, to_host};
  soc::MailboxLink link{from_peer, kDepth, interrupts, chip::link_space_interrupt(kLink)};

  NativeRegisterWindow wrapper_window{kWrapper, 0x1000, interrupts}, block_window{kBlock, 0x4000, block};
  NativeRegisterWindow host_window{kHostSide, 0x4000, host_side},
      doorbell_window{kDoorbell, 4, link.doorbell};
  NativeRegisterWindow peer_window_address{kPeer + (kLink << 14) + 0x4000, 0x4000, link.window};

  Mailbox inbox{
      {kBlock},
      {.main_line = chip::kInboxInterrupt, .overflow_line = chip::kInboxOverflowInterrupt, .rcv_only = true}};
  Mailbox outbox{{kBlock},
                 {.kind = MailboxKind::to_host,
                  .not_full_line = chip::kOutboxNotFullInterrupt,
                  .xmt_only = true,
                  .ap_instance = {kHostSide}}};
  Mailbox link_inbox{{kBlock}, {.remote_doorbell_reg = {kDoorbell}, .doorbell_bit = 1, .index = kLink}};
  Mailbox link_outbox{{kPeer},
                      {.doorbell_line = chip::link_space_interrupt(kLink), .remote = true, .index = kLink}};
};

TEST_F(MailboxTest, ReceivesAsManyMessagesAsFit) {
  MailboxMessage messages[8];
  const auto receive = [&](u32 wanted) {
    u32 count = wanted;
    const u32 status = _ksq_mailbox_receive_several(&inbox, messages, &count);
    return std::pair(count, status);
  };
  EXPECT_EQ(receive(8), std::pair(0u, 0x80000005u));
  for (u64 i = 1; i <= 4; ++i) host.send({i << 40, 32});
  EXPECT_EQ(receive(0), std::pair(0u, 0x8000000Eu));
  EXPECT_EQ(receive(1), std::pair(1u, 1u));
  EXPECT_EQ(receive(8), std::pair(3u, 0u));
  EXPECT_EQ(messages[2].payload, u64{4} << 40);
  EXPECT_EQ(static_cast<u32>(messages[2].endpoint), 32u);

  host.send({7, 1});
  EXPECT_EQ(_ksq_mailbox_receive(&inbox, messages), KSQ_ST_OK);
  EXPECT_EQ(messages[0].payload, 7u);
  EXPECT_EQ(_ksq_mailbox_receive(&inbox, messages), KSQ_ST_EMPTY_MAILBOX);
  EXPECT_EQ(messages[0].payload, 0u);
}

TEST_F(MailboxTest, CallsItsHandlerUntilAllMessagesAreReceived) {
  const auto callback = [](void* mailbox) {
    MailboxMessage message;
    ignore(_ksq_mailbox_receive(static_cast<Mailbox*>(mailbox), &message));
  };
  ignore(_ksq_mailbox_set_callback(&inbox, callback, &inbox));
  host.send({1, 1});
  EXPECT_FALSE(irq_level);
  ignore(_ksq_dev_control(&inbox, KSQ_MAILBOX_RECEIVE_INTERRUPT, 1));
  host.send({2, 1});
  handle_interrupts();
  EXPECT_TRUE(from_host.is_empty());
}

// A waiting sender is woken by the hardware when the host reads a message, and by a doorbell when a peer reads one.
TEST_F(MailboxTest, WaitsForRoomUntilItsTimeout) {
  struct Route {
    Mailbox& mailbox;
    soc::MailboxPeer& other;
  };
  for (const Route& route : {Route{outbox, host}, Route{link_outbox, link.peer}}) {
    fill(route.mailbox);
    EXPECT_EQ(send(route.mailbox, 9), KSQ_ST_FULL);
    const u64 start = native_ticks;
    EXPECT_EQ(send(route.mailbox, 9, 50), KSQ_ST_TIMED_OUT);
    EXPECT_EQ(native_ticks - start, 50u * 24);

    while_waiting = [&] { EXPECT_EQ(route.other.receive()->payload, 1u); };
    EXPECT_EQ(send(route.mailbox, 5, KSQ_WAIT_FOREVER), KSQ_ST_OK);
    while_waiting = [&] { EXPECT_EQ(route.other.receive()->payload, 2u); };
    EXPECT_EQ(send(route.mailbox, 6, 50), KSQ_ST_OK);
    while_waiting = nullptr;
    for (u64 i = 3; i <= 6; ++i) EXPECT_EQ(route.other.receive()->payload, i);
    EXPECT_FALSE(irq_level) << "nobody waits any more";
  }
}

TEST_F(MailboxTest, NotifiesTheFirmwareOnlyOnceWhenItCanSendAgain) {
  static u32 told;
  told = 0;
  for (const auto& [mailbox, other] : {std::pair{&outbox, &host}, {&link_outbox, &link.peer}}) {
    mailbox->on_space_available = [] { ++told; };
    EXPECT_TRUE(mailbox->has_space());
    fill(*mailbox);
    EXPECT_FALSE(mailbox->has_space());
    EXPECT_FALSE(irq_level);
    for (int i = 0; i < 2; ++i) {
      other->receive();
      if (irq_level) handle_interrupts();
    }
  }
  EXPECT_EQ(told, 2u);

  while (send(outbox, 1) == KSQ_ST_OK) {
  }
  EXPECT_FALSE(outbox.has_space());
  for (const u32 selector : {KSQ_DEV_STOP, KSQ_DEV_INIT}) ignore(_ksq_dev_control(&outbox, selector));
  EXPECT_EQ(told, 3u) << "it would have to ask again";
}

TEST_F(MailboxTest, NotifiesTheOtherProcessorWhenItCanSendAgain) {
  MailboxMessage messages[4];
  for (u64 i = 0; i < kDepth; ++i) link.peer.send({i, 32});
  u32 count = 2;
  EXPECT_EQ(_ksq_mailbox_receive_several(&link_inbox, messages, &count), 1u);
  EXPECT_EQ(link.doorbell.get(0), 0u);
  EXPECT_EQ(_ksq_mailbox_receive_several(&link_inbox, messages, &count), 0u);
  EXPECT_EQ(link.doorbell.get(0), 2u);
}

// The peer reads a message while this processor has no power, so that its doorbell is lost.
TEST_F(MailboxTest, SendsAfterThePeerHasReadDuringASleep) {
  fill(link_outbox);
  while_waiting = [&] {
    tell({.from = KSQ_POWER_ON, .to = KSQ_POWER_SLEEP, .loses_registers = true});
    link.peer.receive();
    interrupts.power_off();
    irq_level = false;
    tell({.from = KSQ_POWER_SLEEP, .to = KSQ_POWER_ON, .loses_registers = true});
  };
  EXPECT_EQ(send(link_outbox, 5, KSQ_WAIT_FOREVER), KSQ_ST_OK);
}

TEST_F(MailboxTest, OverflowStopsTheImageAndUnmapsTheRegisters) {
  for (u64 i = 0; i <= kDepth; ++i) host.send({i, 32});
  try {
    handle_interrupts();
    FAIL();
  } catch (const Stopped& stopped) {
    EXPECT_EQ(std::string_view(stopped.what()).substr(0, 16), "Mbox:overflow (h");
    EXPECT_NE(std::string_view(stopped.what()).find(" 108=5"), std::string_view::npos) << stopped.what();
  }
  native_interrupts_enabled = true;
  u32 value;
  MailboxMessage message;
  EXPECT_EQ(_ksq_dev_control(&inbox, KSQ_MAILBOX_READ_REGISTER, KSQ_MAILBOX_CONTROL, &value),
            KSQ_ST_NOT_READY);
  EXPECT_EQ(_ksq_mailbox_receive(&inbox, &message), KSQ_ST_NO_DEVICE);
}

TEST_F(MailboxTest, LeavesErrorInterruptsEnabledWhenItStarts) {
  constexpr u64 kMaskSet = 0x100, kMaskClear = 0x104;
  block.write(kMaskClear, 4, ~0u);
  Mailbox first{{kBlock}, {.main_line = chip::kInboxInterrupt}};
  EXPECT_EQ(first.start(), KSQ_ST_OK);
  EXPECT_EQ(block.read(kMaskSet, 4), 0x5555'1111u);
}

TEST_F(MailboxTest, SendingOnAReceivingMailboxStopsTheImage) {
  MailboxMessage message{};
  EXPECT_THROW(ignore(_ksq_mailbox_send(&inbox, &message, 0)), Stopped);
  EXPECT_THROW(ignore(_ksq_mailbox_receive(&outbox, &message)), Stopped);
  Mailbox impossible{{kBlock}, {.kind = MailboxKind::to_host, .index = 1}};
  EXPECT_EQ(_ksq_dev_control(&impossible, KSQ_DEV_INIT), KSQ_ST_INVALID);
}

TEST_F(MailboxTest, RefusesToReadTheRegistersOfAnInactiveMailbox) {
  struct Case {
    Mailbox& mailbox;
    u32 reg;
    KSQ_status status;
    u32 value;
  };
  const auto check = [&](const Case& c) {
    u32 value = 0;
    EXPECT_EQ(_ksq_dev_control(&c.mailbox, KSQ_MAILBOX_READ_REGISTER, c.reg, &value), c.status);
    EXPECT_EQ(value, c.value);
  };
  ignore(_ksq_dev_control(&inbox, KSQ_MAILBOX_ENABLE, 1));
  ignore(_ksq_dev_control(&outbox, KSQ_MAILBOX_HOST_ROUTING, 1));
  check({inbox, KSQ_MAILBOX_CONTROL, KSQ_ST_OK, 0x20001});
  check({inbox, KSQ_MAILBOX_MASK, KSQ_ST_OK, ~0u});
  check({inbox, KSQ_MAILBOX_HOST_MASK, KSQ_ST_NO_DEVICE, 0});
  check({outbox, KSQ_MAILBOX_HOST_MASK, KSQ_ST_OK, ~0x1000u});
  check({inbox, 4, KSQ_ST_INVALID, 0});
  check({link_outbox, KSQ_MAILBOX_CONTROL, KSQ_ST_NOT_READY, 0});
  EXPECT_EQ(send(link_outbox, 1), KSQ_ST_OK);
  check({link_outbox, KSQ_MAILBOX_CONTROL, KSQ_ST_OK, 0});
  ignore(_ksq_dev_control(&inbox, KSQ_DEV_IDLE));
  check({inbox, KSQ_MAILBOX_CONTROL, KSQ_ST_NOT_READY, 0});
}

TEST_F(MailboxTest, DiscardsWaitingMessagesOnRequest) {
  host.send({1, 1});
  host.send({2, 1});
  EXPECT_EQ(_ksq_dev_control(&inbox, KSQ_MAILBOX_DRAIN), KSQ_ST_OK);
  EXPECT_TRUE(from_host.is_empty());
  EXPECT_FALSE(from_host.has_underflowed());
  EXPECT_FALSE(block.read(0x108, 4) & 1) << "disabled, as it was before";
}

TEST_F(MailboxTest, RestoresItsRegistersAfterSleep) {
  ignore(_ksq_dev_control(&outbox, KSQ_MAILBOX_HOST_ROUTING, 1));
  for (Mailbox* const mailbox : {&inbox, &link_inbox}) {
    ignore(_ksq_dev_control(mailbox, KSQ_MAILBOX_ENABLE, 1));
    ignore(_ksq_dev_control(mailbox, KSQ_MAILBOX_RECEIVE_INTERRUPT, 1));
  }
  const u64 mask = block.read(0x100, 4);
  const auto restores_host_side = [&](u32 from, u32 to) {
    const bool loses_setup = resets_session(to);
    tell({.from = from, .to = to, .loses_registers = true, .resets_session = loses_setup});
    block.power_off();
    host_side.power_off();
    tell({.from = to, .to = from, .loses_registers = true, .resets_session = loses_setup});
    EXPECT_EQ(block.read(0x100, 4), mask);
    EXPECT_TRUE(block.read(0x108, 4) & 1);
    return host_side.read(0x10C, 4) & 1 && host_side.read(0x100, 4) == ~0x1000u;
  };
  EXPECT_TRUE(restores_host_side(KSQ_POWER_ON, KSQ_POWER_SLEEP));
  EXPECT_TRUE(restores_host_side(KSQ_POWER_QUIESCED, KSQ_POWER_SLEEP));
  EXPECT_FALSE(restores_host_side(KSQ_POWER_ON, KSQ_POWER_SLEEP_UNREACHABLE)) << "the host does it itself";
}
}  // namespace
