#include "tools/run_image/formats/thread_trace.h"

#include <cstring>
#include <fstream>
#include <set>

#include "host/text.h"
#include "kernel/trace/pulvo_ring.h"

namespace {
// Returns the words in the image's trace ring, from the oldest.
std::vector<u32> read_ring(host::Machine& machine) {
  soc::CoreInspector& inspector = machine.chip.core.inspector;
  const host::Buffer state = machine.session.variable("_ksq_pulvo_trace", sizeof(PulvoRingState));
  if (state.bytes.empty()) return {};
  const auto place = state.at<PulvoRingState>();
  std::vector<u32> words;
  for (u32 i = 0; i < place.count; ++i) {
    const auto memory = inspector.at(reinterpret_cast<u64>(place.buffer + (place.oldest + i) % place.size));
    if (memory.size() < sizeof(u32)) return {};
    std::memcpy(&words.emplace_back(), memory.data(), sizeof(u32));
  }
  return words;
}

std::map<u32, std::string> thread_names(const std::optional<host::CrashLog>& log) {
  std::map<u32, std::string> names;
  if (log)
    for (const auto& thread : log->threads)
      names[thread.id & ~CrashLogThread::kCurrentThreadFlag] = host::text_of(thread.name);
  return names;
}
}  // namespace

std::vector<host::TraceRecord> read_thread_trace(host::Machine& machine) {
  return host::read_trace(read_ring(machine));
}

// Writes a JSON file for trace viewers: events with a track, a start and a duration in microseconds.
void write_thread_trace(const std::filesystem::path& file, std::span<const host::TraceRecord> records,
                        const std::optional<host::CrashLog>& log) {
  constexpr double kTicksPerMicrosecond = 24;
  if (records.empty()) return;
  const auto names = thread_names(log);
  const auto name = [&](u32 context) {
    const auto found = names.find(context);
    return found == names.end() ? host::context_name(context) : found->second;
  };
  std::ofstream output(file);
  output << R"([{"ph":"M","pid":1,"name":"process_name","args":{"name":"core"}})";
  std::set<u32> named;
  for (const host::TraceRecord& record : records) {
    if (record.kind != host::TraceRecord::context_ended) continue;
    const std::string context = name(record.context);
    if (named.insert(record.context).second)
      output << host::print(R"(,
{"ph":"M","pid":1,"tid":%u,"name":"thread_name","args":{"name":"%s"}})",
                            record.context, context.c_str());
    output << host::print(R"(,
{"ph":"X","pid":1,"tid":%u,"name":"%s","ts":%.3f,"dur":%.3f})",
                          record.context, context.c_str(),
                          static_cast<double>(record.time - record.run_time) / kTicksPerMicrosecond,
                          static_cast<double>(record.run_time) / kTicksPerMicrosecond);
  }
  output << "]\n";
}
