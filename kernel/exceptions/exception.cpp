#include "kernel/exceptions/exception.h"

#include <cstdlib>

#include "kernel/core/interrupts.h"
#include "kernel/crash.h"
#include "kernel/memory/vm.h"
#include "kernel/scheduler/lock.h"
#include "kernel/scheduler/scheduler.h"
#include "kernel/time/armv8_decrementer.h"

namespace {
struct HandlerNode {
  KSQ_exception_handler handler;
  KSQ_exception_scope scope;
  HandlerNode* next;
};
// Protects changes of the list; readers need no lock, since entries are only added.
constinit _ksq_lock handlers_lock;
constinit HandlerNode* first_node = nullptr;
u32 nesting_depth = 0;

// The processor's exception classes. Aborts from EL0 have classes of their own.
enum class ExceptionClass : u32 {
  unknown = 0x00,
  supervisor_call = 0x15,
  instruction_abort_from_el0 = 0x20,
  instruction_abort = 0x21,
  misaligned_pc = 0x22,
  data_abort_from_el0 = 0x24,
  data_abort = 0x25,
  misaligned_sp = 0x26,
  floating_point = 0x2C,
  serror = 0x2F,
};

ExceptionType exception_type_of(ExceptionClass exception_class) {
  switch (exception_class) {
    case ExceptionClass::unknown: return kUndefinedInstruction;
    case ExceptionClass::supervisor_call: return kSupervisorCall;
    case ExceptionClass::instruction_abort_from_el0:
    case ExceptionClass::instruction_abort:
    case ExceptionClass::misaligned_pc: return kInstructionAbort;
    case ExceptionClass::data_abort_from_el0:
    case ExceptionClass::data_abort:
    case ExceptionClass::misaligned_sp: return kDataAbort;
    case ExceptionClass::floating_point: return kFloatingPointException;
    case ExceptionClass::serror: return kAsynchronousAbort;
    default: return kOtherException;
  }
}

void record_fault(_ksq_thread_context* frame) {
  frame->syndrome = static_cast<u32>(KSQ_READ_REGISTER(esr_el1));
  frame->fault_address = KSQ_READ_REGISTER(far_el1);
  frame->fault_physical = KSQ_vm_virt_to_phys(reinterpret_cast<const void*>(u64{frame->fault_address}));
}

// Returns whether the handler has dealt with the exception: then its result has the same upper bits as
// KSQ_EXCEPTION_RETRY.
bool is_handled(u32 result) {
  constexpr u32 kKind = 0x9FFF'0000;
  return (result & kKind) == (KSQ_EXCEPTION_RETRY & kKind);
}

bool call_handlers(_ksq_thread_context* frame, u32 type) {
  const bool is_abort = type == kDataAbort || type == kAsynchronousAbort;
  for (const HandlerNode* node = first_node; node; node = node->next) {
    if (!is_abort && node->scope == KSQ_ABORTS) continue;
    const u32 result = node->handler(frame, type);
    if (!is_handled(result)) continue;
    if (result == KSQ_EXCEPTION_SKIP || result == KSQ_EXCEPTION_SKIP_2) frame->pc += 4;
    return true;
  }
  return false;
}

// Returns the thread that continues instead of the thread that caused the exception. A thread that has masked
// interrupts cannot be switched, so the timer triggers the switch as soon as the thread enables them.
ThreadFrame* next_thread_frame(const _ksq_thread_context* frame) {
  if (!_ksq_masks_irq(frame->status)) return _ksq_arch_svc_handler();
  if (_ksq_scheduler.switch_pending) KSQ_dev_decrementer.start_timer_interval(1);
  return nullptr;
}
}  // namespace

KSQ_status _ksq_exception_append_handler(KSQ_exception_handler handler, KSQ_exception_scope scope) {
  HandlerNode* const node = static_cast<HandlerNode*>(malloc(sizeof(HandlerNode)));
  if (!node) return KSQ_ST_NO_MEMORY;
  *node = {handler, scope, nullptr};
  const LockGuard lock(handlers_lock);
  HandlerNode** end = &first_node;
  while (*end) end = &(*end)->next;
  *end = node;
  return KSQ_ST_OK;
}

ThreadFrame* _ksq_arch_exception(_ksq_thread_context* frame, u32 exception_class) {
  const ExceptionType type = exception_type_of(static_cast<ExceptionClass>(exception_class));
  const bool is_nested = nesting_depth++;
  record_fault(frame);
  if (!is_nested) {
    if (call_handlers(frame, type)) {
      --nesting_depth;
      return next_thread_frame(frame);
    }
    asm volatile("msr daifclr, #4");  // another asynchronous abort may provide more information
  }
  _ksq_arch_unhandled_exception(frame, type);
}
