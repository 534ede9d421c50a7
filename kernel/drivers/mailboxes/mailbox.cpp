#include "kernel/drivers/mailboxes/mailbox.h"

#include <utility>

#include "kernel/core/interrupts.h"
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/devices/interrupt_lines.h"
#include "kernel/devices/method_run.h"
#include "kernel/power/power.h"
#include "kernel/threads/wait.h"

// The number in the comment behind each method is its index in the table.
KSQ_METHODS kMailboxMethods[10] = {
    method<&Mailbox::control>,           // 0
    method<&Mailbox::transfer>,          // 1
    _ksq_dev_bad_method,                 //
    method<&Mailbox::set_callback>,      // 3
    method<&Mailbox::send>,              // 4
    _ksq_dev_bad_method,                 //
    _ksq_dev_bad_method,                 //
    _ksq_dev_bad_method,                 //
    method<&Mailbox::receive>,           // 8
    method<&Mailbox::receive_messages>,  // 9
};

namespace {
constexpr u64 kMailboxSize = 0x4000;

union Doorbell {
  static constexpr u64 offset = 0;
  u32 word = 0;
};
union ReceiveStatus {  // in the second word of received messages; `more` is 0 for the last waiting one
  u64 word = 0;
  Field64<53, 55> more;
};

bool has_more_messages(const MailboxMessage& message) { return ReceiveStatus{message.endpoint}.more; }
}  // namespace

KSQ_status Mailbox::start() {
  if (index && kind == MailboxKind::to_host) return KSQ_ST_INVALID;
  if (!rdi_mapped)
    if (const KSQ_status status = map()) return status;
  if (!interrupt_controller) interrupt_controller = &KSQ_dev_wrapper_icu;
  if (!remote) registers().mask(layout_.interrupt_bits());
  // The lines stay attached when the mailbox is stopped.
  if (!std::exchange(has_lines_, true)) attach_interrupts();
  was_used_ = false;
  wake_senders();  // after a restart, the registers have lost the request to report free room
  return KSQ_ST_OK;
}

KSQ_status Mailbox::map() {
  RegisterWindow window{base, kMailboxSize};
  if (remote && index) window.base += (u64{index} + 1) * kMailboxSize;
  if (const KSQ_status status = KSQ_dev_map_registers(&window)) return status;
  if (index && !doorbell_line)
    if (const KSQ_status status = KSQ_dev_map_registers(&remote_doorbell_reg)) return status;
  if (ap_instance.base) {
    ap_instance.size = kMailboxSize;
    if (const KSQ_status status = KSQ_dev_map_registers(&ap_instance)) return status;
  }
  layout_ = MailboxLayout::of(kind, index, remote);
  static_cast<RegisterWindow&>(*this) = window;
  // After a restart of the image, links of its previous run may still request interrupts, which only the mailbox can
  // mask. Without a handler, they would never end. The host's mailbox starts first, so it masks those of all links.
  if (!remote && !index) registers().mask(MailboxLayout::kAllInterruptBits);
  const auto callback = [](void* self, const KSQ_power_change& change) {
    static_cast<Mailbox*>(self)->on_power_changed(change);
  };
  // This must be the last step: a sleep may begin at once, and the callback then accesses the registers.
  return _ksq_power_register_sleep_callback(callback, this);
}

void Mailbox::attach_interrupts() {
  const auto on_space_available = [](void* self) {
    static_cast<Mailbox*>(self)->handle_space_available_interrupt();
  };
  const auto on_overflow = [](void* self) { static_cast<Mailbox*>(self)->check_errors("overflow"); };
  const auto on_underflow = [](void* self) { static_cast<Mailbox*>(self)->check_errors("underflow"); };
  const struct {
    u32 line;
    KSQ_interrupt_handler handler;
    bool enabled;
  } lines[] = {{not_full_line, on_space_available, false},
               {overflow_line, on_overflow, true},
               {underflow_line, on_underflow, true},
               {doorbell_line, on_space_available, false}};
  for (const auto& [line, handler, enabled] : lines) {
    if (!line) continue;
    ignore(interrupt_controller->attach(line, handler, this));
    if (enabled) interrupt_controller->set_enabled(line, true);
  }
  if (doorbell_line)
    ignore(interrupt_controller->configure(doorbell_line, InterruptController::kSoftwareRaisedFlag));
}

KSQ_status Mailbox::stop() {
  if (!rdi_mapped) return KSQ_ST_NO_DEVICE;
  if (remote) return KSQ_ST_OK;
  registers().mask(layout_.interrupt_bits());
  ignore(set_callback(nullptr, nullptr));
  if (space_interrupt_line()) interrupt_controller->set_enabled(space_interrupt_line(), false);
  return KSQ_ST_OK;
}

KSQ_status Mailbox::control(u32 selector, u64 argument, void* result) {
  switch (selector) {
    case KSQ_DEV_INIT: return start();
    case KSQ_DEV_STOP: return stop();
    case KSQ_DEV_RESET:
      if (const KSQ_status status = stop()) return status;
      if (!remote) registers().set_control(0);
      break;
    case KSQ_DEV_IDLE: suspended_ = true; break;
    case KSQ_DEV_WAKE: suspended_ = false; break;
    case KSQ_MAILBOX_READ_REGISTER: return read_register(argument, static_cast<u32*>(result));
    case KSQ_MAILBOX_ENABLE:
      if (!remote) registers().set_control(argument != 0);
      break;
    case KSQ_MAILBOX_RECEIVE_INTERRUPT:
      if (remote) break;
      if (argument)
        registers().unmask(layout_.non_empty_bit);
      else
        registers().mask(layout_.non_empty_bit);
      break;
    case KSQ_MAILBOX_DRAIN:
      if (!remote) drain();
      break;
    case KSQ_MAILBOX_FORMAT: *static_cast<u32*>(result) = message_format; break;
    case KSQ_MAILBOX_HOST_ROUTING:
      if (!ap_instance.base) return KSQ_ST_INVALID;
      route_interrupts_to_host(argument);
      break;
    default: return _ksq_dev_common_control(kMailboxMethods, selector, argument, result);
  }
  return KSQ_ST_OK;
}

KSQ_status Mailbox::read_register(u64 offset, u32* value) const {
  if (!rdi_mapped || (remote && !was_used_) || suspended_) return KSQ_ST_NOT_READY;
  switch (offset) {
    case KSQ_MAILBOX_CONTROL: *value = registers().control().word; return KSQ_ST_OK;
    case KSQ_MAILBOX_MASK: *value = registers().masked_interrupts(); return KSQ_ST_OK;
    case KSQ_MAILBOX_HOST_MASK:
      *value = ap_instance.base ? host_side().masked_interrupts() : 0;
      return ap_instance.base ? KSQ_ST_OK : KSQ_ST_NO_DEVICE;
    default: return KSQ_ST_INVALID;
  }
}

void Mailbox::drain() const {
  const InterruptGuard off;
  const MailboxRegisters queue = registers();
  const MailboxControl before = queue.control();
  if (before.empty) return;
  if (!before.enabled) queue.set_control(1);
  while (!queue.control().empty) queue.receive();
  if (!before.enabled) queue.set_control(0);
}

void Mailbox::route_interrupts_to_host(bool on) const {
  if (on) {
    host_side().set_control(1);
    host_side().unmask(layout_.non_empty_bit);
  } else {
    host_side().mask(layout_.non_empty_bit);
    host_side().set_control(0);
  }
}

KSQ_status Mailbox::set_callback(KSQ_interrupt_handler callback, void* context) {
  if (!callback) interrupt_controller->set_enabled(main_line, false);
  ignore(interrupt_controller->attach(main_line, callback, context));
  if (callback) interrupt_controller->set_enabled(main_line, true);
  return KSQ_ST_OK;
}

[[gnu::always_inline]] inline KSQ_status Mailbox::try_send(const MailboxMessage& message,
                                                           const bool* is_enabled) {
  const MailboxRegisters queue = registers();
  was_used_ = true;
  const UnmeasuredInterruptGuard off;
  if (is_enabled && !*is_enabled) return KSQ_ST_NOT_READY;
  if (queue.control().full) return KSQ_ST_FULL;
  queue.send(message);
  return KSQ_ST_OK;
}

KSQ_status Mailbox::send(const MailboxMessage* message, u32 timeout, const bool* is_enabled) {
  if (!rdi_mapped) return KSQ_ST_NO_DEVICE;
  KSQ_ASSERT(!rcv_only, "!instance->rcv_only");
  const KSQ_status status = try_send(*message, is_enabled);
  if (status != KSQ_ST_FULL || !timeout) [[likely]]
    return status;
  return send_blocking(*message, timeout, is_enabled);
}

// Sends a message, and waits for room if necessary. Whenever there is room, all waiting threads retry. If only one were
// woken and its wait timed out at that moment, the others would keep waiting although there is room.
KSQ_status Mailbox::send_blocking(const MailboxMessage& message, u32 timeout, const bool* is_enabled) {
  KSQ_status status = KSQ_ST_FULL;
  const auto is_over = [&] {
    if (status == KSQ_ST_FULL) status = try_send(message, is_enabled);
    if (status == KSQ_ST_FULL) enable_free_space_interrupt();
    return status != KSQ_ST_FULL;
  };
  return wait_until(this, timeout, is_over) ? status : KSQ_ST_TIMED_OUT;
}

bool Mailbox::has_space() const {
  if (!registers().control().full) return true;
  enable_free_space_interrupt();
  return false;
}

void Mailbox::enable_free_space_interrupt() const {
  registers().unmask(layout_.not_full_bit);
  if (space_interrupt_line()) interrupt_controller->set_enabled(space_interrupt_line(), true);
}

void Mailbox::handle_space_available_interrupt() {
  if (!index) registers().mask(layout_.not_full_bit);
  interrupt_controller->set_enabled(space_interrupt_line(), false);
  wake_senders();
}

void Mailbox::wake_senders() {
  ignore(_ksq_thread_wakeup_all(this));
  if (on_space_available) on_space_available();
}

KSQ_status Mailbox::receive(MailboxMessage* message) {
  u32 count = 1;
  *message = {};
  const u32 result = receive_messages(message, &count);
  return count ? KSQ_ST_OK : static_cast<KSQ_status>(result);
}

u32 Mailbox::receive_messages(MailboxMessage* messages, u32* count) {
  KSQ_ASSERT(!xmt_only, "!instance->xmt_only");
  const u32 room = std::exchange(*count, 0);
  if (!rdi_mapped) return KSQ_ST_NO_DEVICE;
  was_used_ = true;
  const MailboxRegisters queue = registers();
  const UnmeasuredInterruptGuard off;
  bool more = !queue.control().empty;
  if (more && !room) return KSQ_ST_FULL;
  while (more && *count < room) {
    const MailboxMessage message = queue.receive();
    messages[*count] = message;
    ++*count;
    more = has_more_messages(message);
  }
  if (!more) notify_peer_of_space();
  return *count ? more : u32{KSQ_ST_EMPTY_MAILBOX};
}

// Notifies a peer that may be waiting for room in the queue.
void Mailbox::notify_peer_of_space() const {
  if (!index || remote || doorbell_line) return;
  const Registers peer(remote_doorbell_reg, "(&instance->remote_doorbell_reg)->rdi_mapped");
  write(peer, Doorbell{1u << doorbell_bit});
}

// Stops the image if the mailbox reports an error. Marks the registers as unmapped first, so that the crash log does
// not use the faulty mailbox.
void Mailbox::check_errors(const char* error) {
  const MailboxControl control = registers().control();
  if (!control.errors) return;
  rdi_mapped = 0;
  KSQ_abort("Mbox:%s (h=%p %x=%x)", error, static_cast<void*>(this), layout_.control, control.word);
}

// Saves the registers before a low-power state and restores them afterwards. This includes the host's side of the
// mailbox, unless the low-power state ends the connection: then the host sets up its side again.
void Mailbox::on_power_changed(const KSQ_power_change& change) {
  if (!change.loses_registers) return;
  const bool goes_down = change.to < change.from;
  if (remote) {  // the peer keeps its registers, but its doorbell is lost if it rings while this processor has no power
    if (!goes_down) wake_senders();
    return;
  }
  if (goes_down)
    saved_own_side_.save(registers());
  else
    saved_own_side_.restore(registers(), layout_.interrupt_bits());
  if (!ap_instance.base || change.resets_session) return;
  constexpr u32 kOutboxBits = 0x1100;
  const u32 bits = MailboxLayout::of(MailboxKind::other, index, remote).interrupt_bits() | kOutboxBits;
  if (goes_down)
    saved_host_side_.save(host_side());
  else
    saved_host_side_.restore(host_side(), bits);
}

KSQ_status _ksq_mailbox_set_callback(KSQ_dev_handle* mailbox, void (*callback)(void*), void* context) {
  return _ksq_dev_call(mailbox, 3, callback, context);
}
KSQ_status _ksq_mailbox_send(KSQ_dev_handle* mailbox, const MailboxMessage* message, u32 timeout,
                             const bool* is_enabled) {
  return _ksq_dev_call(mailbox, 4, message, timeout, is_enabled);
}
KSQ_status _ksq_mailbox_receive(KSQ_dev_handle* mailbox, MailboxMessage* message) {
  return _ksq_dev_call(mailbox, 8, message);
}
u32 _ksq_mailbox_receive_several(KSQ_dev_handle* mailbox, MailboxMessage* messages, u32* count) {
  return _ksq_dev_call<u32>(mailbox, 9, messages, count);
}
