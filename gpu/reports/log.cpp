#include "gpu/reports/log.h"

#include "common/format.h"
#include "gpu/memory/init_data.h"
#include "gpu/reports/host_ring.h"

void kpqLog(const char* format, ...) {
  constexpr u32 kEntries = kGpuLogRingEntryCount;
  GpuSharedTable& shared = *kpqSharedTable;
  const u32 context = current_log_source(), first = context * kEntries;
  GpuRing& ring = kpqShared.log_controls[context];
  const u32 write = ring.write % kEntries, next = (write + 1) % kEntries;
  const u32 line = shared.log_line_counts[context]++;
  if (next == ring.read) return;

  const u32 number = shared.log_text_counts[context]++ % kEntries;
  GpuLogEntry& entry = kpqShared.log_entries[first + write];
  entry.kind = GpuLogEntry::kKind;
  entry.unused = 0;
  entry.text = number;
  GpuLogText& text = kpqShared.log_texts[first + number];
  text.kind = GpuLogText::kKind;
  text.line = line;
  text.time = now();
  std::va_list arguments;
  va_start(arguments, format);
  ::format(reinterpret_cast<char*>(text.text), sizeof text.text, format, arguments);
  va_end(arguments);
  publish(ring, next);
  notify_host();
}
