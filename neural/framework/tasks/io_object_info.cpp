// Prints the description of an IO object.
#include "neural/framework/buffers/buffer_pool.h"
#include "neural/framework/tasks/io_object.h"
#include "neural/framework/tasks/task_pool.h"

namespace {
template <typename Bound, typename Name>
void print_connections(PrintFunction out, const char* title, const char* format, u64 max, Bound bound,
                       Name name) {
  if (!max) return;
  std::size_t count = 0;
  for (u64 i = 0; i < max; ++i) count += bound(i) != nullptr;
  out(title, count, std::size_t{max});
  for (u64 i = 0; i < max; ++i)
    if (bound(i)) out(format, static_cast<int>(i), static_cast<const void*>(bound(i)), name(i));
}
}  // namespace

void CIOObject::Info(PrintFunction out) const {
  CObject::Info(out);
  if (task()) print_task(out);
  constexpr const char* kPipe = "    pin [%02d] - pipe = %p (%s)\n";
  const auto source = [this](u64 i) { return inputs_[i].pipe; };
  const auto consumer = [this](u64 i) { return outputs_[i]; };
  const auto pool = [this](u64 i) { return pools_[i]; };
  print_connections(out, "  inputs = %zu, max = %zu\n", kPipe, max_inputs_, source,
                    [&](u64 i) { return source(i)->name(); });
  print_connections(out, "  outputs = %zu, max = %zu\n", kPipe, max_outputs_, consumer,
                    [&](u64 i) { return consumer(i)->name(); });
  print_connections(out, "  buffer pools = %zu, max = %zu\n", "    pin [%02d] - pool = %p (%s)\n", max_pools_,
                    pool, [&](u64 i) { return pool(i)->name(); });
}

void CIOObject::print_task(PrintFunction out) const {
  CTaskPool::print_thread(out, task());
  const auto print_semaphore = [out](const char* format, const _ksq_semaphore* semaphore) {
    out(format, short_address(semaphore), CSemaphorePool::SemaStatus(semaphore));
  };
  print_semaphore("  Command Mailbox semaphore = %#04x [%s]\n", commanded_);
  print_semaphore("  Command reply semaphore = %#04x [%s]\n", ended_semaphore());
  out("  Semaphores\n");
  for (const _ksq_semaphore* const each : signals()) print_semaphore("    %#04x [%s]\n", each);
  out("  Started = %s\n", is_stopped() ? "NO" : "YES");
  out("  Commands issued = %zu, processed = %zu %s\n", std::size_t{commands_issued_},
      std::size_t{commands_processed_}, is_processing_ ? "[currently processing one]" : "");
  out("  Command log [Last issued first]:\n");
  if (!commands_processed_) out("    No commands issued so far.\n");
  for (u64 i = commands_processed_; i > 0 && i + kLoggedCommandCount > commands_processed_; --i)
    out("    [%08u] -> %#08x\n", static_cast<u32>(i - 1), log_[(i - 1) % kLoggedCommandCount]);
  if (max_inputs_) print_processed_counts(out);
  if (max_outputs_) out("  Delivered Messages = %zu\n", std::size_t{messages_delivered_});
}

void CIOObject::print_processed_counts(PrintFunction out) const {
  out("  Processed signals = %zu\n", std::size_t{counts_.signals});
  if (counts_.messages) {
    out("  Processed messages = %zu\n", std::size_t{counts_.messages});
    out("  Processed buffers = %zu\n", std::size_t{counts_.buffers});
    out("  Processed data messages = %zu\n", std::size_t{counts_.data});
    out("  Processed in-line commands = %zu\n", std::size_t{counts_.commands});
  }
  if (counts_.dropped_messages) {
    out("  Dropped messages = %zu\n", std::size_t{counts_.dropped_messages});
    out("  Dropped buffers = %zu\n", std::size_t{counts_.dropped_buffers});
  }
}
