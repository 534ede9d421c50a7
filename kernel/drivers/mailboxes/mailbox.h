// Drivers for the hardware mailboxes to the host and to other coprocessors.
#pragma once
#include "kernel/devices/dev_kic.h"
#include "kernel/devices/interrupt_lines.h"
#include "kernel/drivers/mailboxes/dev_mailbox128.h"
#include "kernel/time/timer.h"

struct KSQ_power_change;

// Settings that the image defines. Interrupt line 0: the mailbox has no such line.
struct MailboxSettings {
  InterruptController* interrupt_controller = nullptr;  // null: uses KSQ_dev_wrapper_icu
  MailboxKind kind = MailboxKind::other;
  u32 main_line = 0;
  u32 not_full_line = 0, overflow_line = 0, underflow_line = 0;
  u32 doorbell_line = 0;  // raised by the peer when it can receive messages again
  RegisterWindow remote_doorbell_reg{};
  u32 doorbell_bit = 0;
  bool xmt_only = false, rcv_only = false;
  RegisterWindow ap_instance{};  // the registers of the same mailbox for the host's side
  u32 message_format = 256;
  bool remote = false;  // the registers are in the peer's block
  u32 index = 0;        // number of the mailbox in its block; 0 serves the host
};

struct Mailbox : KSQ_dev_handle, MailboxSettings {
  constexpr Mailbox(const RegisterWindow& window, const MailboxSettings& settings);

  KSQ_status start();
  KSQ_status stop();
  KSQ_status control(u32 selector, u64 argument, void* result);
  KSQ_status transfer() { return KSQ_ST_NOT_SUPPORTED; }

  // Sets the function that is called while received messages are waiting.
  KSQ_status set_callback(KSQ_interrupt_handler callback, void* context);
  // Waits for room up to `timeout` microseconds. KSQ_ST_NOT_READY: `is_enabled` has become false.
  KSQ_status send(const MailboxMessage* message, u32 timeout, const bool* is_enabled);
  KSQ_status receive(MailboxMessage* message);
  u32 receive_messages(MailboxMessage* messages, u32* count);  // returns 1 if more messages are waiting

  // Returns whether a message can be sent now. If not, `on_space_available` is called when there may be room, mostly in
  // interrupt context.
  bool has_space() const;
  void (*on_space_available)() = nullptr;

 private:
  MailboxRegisters registers() const { return {*this, layout_}; }
  MailboxRegisters host_side() const {
    return {Registers(ap_instance, "(&instance->ap_instance)->rdi_mapped"), layout_};
  }
  u32 space_interrupt_line() const { return index ? doorbell_line : not_full_line; }

  KSQ_status map();
  void attach_interrupts();
  KSQ_status read_register(u64 offset, u32* value) const;
  void drain() const;
  void route_interrupts_to_host(bool on) const;

  KSQ_status try_send(const MailboxMessage& message, const bool* is_enabled);
  KSQ_status send_blocking(const MailboxMessage& message, u32 timeout, const bool* is_enabled);
  void enable_free_space_interrupt() const;
  void handle_space_available_interrupt();
  void wake_senders();
  void notify_peer_of_space() const;
  void check_errors(const char* error);
  void on_power_changed(const KSQ_power_change& change);

  MailboxLayout layout_{};
  bool has_lines_ = false;  // the handlers of all lines except the main line are attached
  bool was_used_ = false;   // since the start, a message was sent or received
  bool suspended_ = false;
  SavedMailboxSettings saved_own_side_,
      saved_host_side_;  // registers of both sides, saved during low-power states
};

enum KSQ_mailbox_selector : u32 {
  KSQ_MAILBOX_READ_REGISTER = 10,
  KSQ_MAILBOX_ENABLE = 20,
  KSQ_MAILBOX_RECEIVE_INTERRUPT = 21,
  KSQ_MAILBOX_DRAIN = 22,
  KSQ_MAILBOX_FORMAT = 23,
  KSQ_MAILBOX_HOST_ROUTING = 24,
};
enum KSQ_mailbox_register : u32 {
  KSQ_MAILBOX_CONTROL = 1,
  KSQ_MAILBOX_MASK = 2,
  KSQ_MAILBOX_HOST_MASK = 3,
};

extern const KSQ_dev_method kMailboxMethods[10];
constexpr Mailbox::Mailbox(const RegisterWindow& window, const MailboxSettings& settings)
    : KSQ_dev_handle(window, kMailboxMethods), MailboxSettings(settings) {}

extern Mailbox KSQ_DEV_WRAPPER_INBOX, KSQ_DEV_WRAPPER_OUTBOX;  // for messages from and to the host

// These functions call the methods that all mailbox devices have in common.
KSQ_status _ksq_mailbox_set_callback(KSQ_dev_handle* mailbox, void (*callback)(void*), void* context);
// The message is only sent while `*is_enabled` is true; null: always.
KSQ_status _ksq_mailbox_send(KSQ_dev_handle* mailbox, const MailboxMessage* message, u32 timeout,
                             const bool* is_enabled = nullptr);
KSQ_status _ksq_mailbox_receive(KSQ_dev_handle* mailbox, MailboxMessage* message);
u32 _ksq_mailbox_receive_several(KSQ_dev_handle* mailbox, MailboxMessage* messages, u32* count);
