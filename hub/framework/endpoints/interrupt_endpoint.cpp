#include "hub/framework/endpoints/interrupt_endpoint.h"

#include "kernel/assert.h"
#include "kernel/devices/dev_kic.h"
#include "kernel/devices/interrupt_lines.h"

IoStatus InterruptSharedMemoryEndpoint::setBuffers(std::span<std::byte> transmit,
                                                   std::span<std::byte> receive) {
  if (transmit.empty() && receive.empty()) return IoStatus::error;
  transmits_ = !transmit.empty();
  receives_ = !receive.empty();
  if (transmits_) set_up_ring(kLinkRingFromOwner, transmit, true);
  if (receives_) set_up_ring(kLinkRingToOwner, receive, true);
  return IoStatus::ok;
}

IoStatus InterruptSharedMemoryEndpoint::set_interrupt_handler(u32 line, Doorbell doorbell, void* context) {
  if (KSQ_dev_wrapper_icu.configure(line, InterruptController::kSoftwareRaisedFlag) != KSQ_ST_OK)
    return IoStatus::bad_argument;
  line_ = line;
  doorbell_ = doorbell;
  context_ = context;
  return IoStatus::ok;
}

void InterruptSharedMemoryEndpoint::start(RunLoop& run_loop) {
  if (!doorbell_ || !(transmits_ || receives_)) KSQ_abort("interrupt endpoint failed");
  has_records_.init<&InterruptSharedMemoryEndpoint::handle_interrupt>(this);
  run_loop.addEventSource(has_records_);
  KSQ_interrupt_attach(
      line_, [](void* source) { static_cast<RunLoopEventSource*>(source)->signal(); }, &has_records_);
  enable_reports();
}

void InterruptSharedMemoryEndpoint::setActive(bool on) {
  set_state(on ? EndpointState::starting : EndpointState::stopping);
  ignore(on ? KSQ_interrupt_enable(line_) : KSQ_interrupt_disable(line_));
  if (on)
    HMX_event_source_enable(has_records_);
  else
    has_records_.disable();
  set_state(on ? EndpointState::running : EndpointState::stopped);
}

bool InterruptSharedMemoryEndpoint::enqueueReport(u32 connection, std::span<const PayloadPart> parts,
                                                  u32 flags, u32) {
  const LockGuard guard(lock);
  return is_running() && transmits_ && write(connection, parts, flags);
}
