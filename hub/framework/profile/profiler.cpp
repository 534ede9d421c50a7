#include "hub/framework/profile/profiler.h"

#include <algorithm>
#include <cstring>

#include "hub/framework/log.h"
#include "hub/framework/logging/packed_log.h"
#include "hub/framework/profile/queue.h"
#include "hub/framework/time.h"
#include "kernel/core/interrupts.h"
#include "kernel/threads/thread.h"

namespace {
constinit Profiler profilers[] = {{6, 3}, {11, 11}, {12, 8}};

ProfileRecord new_record(u32 code) {
  ProfileRecord record{};
  record.code = code;
  record.sequence = ProfileRecords::next_sequence_number();
  record.time = HMX_get_time();
  return record;
}

// Notifies the host if enough records are waiting. This is impossible while interrupts are masked.
void check_profile_buffer_level() {
  if (HMX_profile_records.filled && KSQ_are_interrupts_enabled()) HMX_profile_records.filled();
}

void push_event(u32 code, std::array<u32, 6> arguments) {
  ProfileRecord record = new_record(code);
  std::ranges::copy(arguments, record.words);
  HMX_profile_records.push(record);
  check_profile_buffer_level();
}

u32 current_thread_name_address() {
  const _ksq_thread* const thread = _ksq_current_threads[0];
  return thread && thread != KSQ_THREAD_INIT_THREAD ? static_cast<u32>(reinterpret_cast<u64>(thread->name))
                                                    : 0;
}

// The codes of the records of profiler 6, which records events of the link to the baseband.
enum BasebandRecordContent : u32 { kContainsData = 1, kContainsArguments = 3 };
constexpr u32 baseband_record_code(BasebandRecordContent content, u32 identifier, u32 event_class) {
  return 6 << 24 | identifier << 16 | event_class << 8 | content;
}
}  // namespace

Profiler* HMX_profiler_get(u32 index) {
  const auto found = std::ranges::find(profilers, index, &Profiler::index);
  return found == std::end(profilers) ? nullptr : found;
}

IoStatus Profiler::configure(const ProfileConfiguration& wanted) {
  if (wanted.profiler != index || wanted.slot >= slots_) return IoStatus::bad_argument;
  switch (wanted.mode) {
    case ProfileMode::set: values_[wanted.slot] = wanted.value; break;
    case ProfileMode::clear: values_[wanted.slot] = 0; break;
    case ProfileMode::clear_all: reset(); break;
    default: return IoStatus::bad_argument;
  }
  return IoStatus::ok;
}

bool Profiler::list(Writer& out) const {
  for (u32 slot = 0; slot < slots_; ++slot)
    if (values_[slot]) out.write(ProfileConfiguration{index, slot, ProfileMode::set, values_[slot], {}});
  return out.fits();
}

void HMX_profile_wake(Profiler* profiler, u32 reason, const void* endpoint) {
  enum WakeOption : u32 { kCountWakes, kRecordWakes };
  auto& wakes = static_cast<WakeProfiler*>(profiler)->wakes;
  if (profiler->is_event_enabled(0, kCountWakes) && reason < wakes.size())
    __atomic_fetch_add(&wakes[reason], 1, __ATOMIC_RELAXED);
  if (!profiler->is_event_enabled(0, kRecordWakes)) return;
  ProfileRecord record = new_record(0xA00'010D);
  const u64 address = reinterpret_cast<u64>(endpoint);
  record.words[0] = reason;
  std::memcpy(&record.words[1], &address, sizeof address);
  HMX_profile_records.push(record);
}

void HMX_profile_event6(Profiler* profiler, u32 identifier, u32 event_class, u32 subclass, u32 first,
                        u32 second, u32 third, u32 fourth) {
  if (profiler->is_event_enabled(identifier, event_class))
    push_event(baseband_record_code(kContainsArguments, identifier, event_class),
               {subclass, event_class, first, second, third, fourth});
}

// Records data of any length, split into several records. Empty data also needs one record.
void HMX_profile_data6(Profiler* profiler, u32 identifier, u32 event_class, u32 subclass, const void* data,
                       u32 length) {
  struct DataFragment {
    u16 tag, total;
    u8 size, unused;
    u16 offset;
    u8 data[24];
  };
  static_assert(sizeof(DataFragment) == sizeof(ProfileRecord::bytes));
  if (!profiler->is_event_enabled(identifier, event_class)) return;
  ProfileRecord record = new_record(baseband_record_code(kContainsData, identifier, event_class));
  u32 offset = 0;
  do {
    const u32 size = std::min<u32>(length - offset, sizeof(DataFragment::data));
    DataFragment piece{static_cast<u16>(subclass), static_cast<u16>(length),
                       static_cast<u8>(size),      0,
                       static_cast<u16>(offset),   {}};
    if (size) std::memcpy(piece.data, static_cast<const u8*>(data) + offset, size);
    std::memcpy(record.bytes, &piece, sizeof piece);
    HMX_profile_records.push(record);
    offset += size;
  } while (offset < length);
  check_profile_buffer_level();
}

void HMX_profile_event11(Profiler* profiler, u32 event_class, u32 first, u32 second, u32 third, u32 fourth,
                         u32 fifth) {
  if (profiler->is_event_enabled(event_class, 0))
    push_event(0xB00'0003 | event_class << 16,
               {first, current_thread_name_address(), second, third, fourth, fifth});
}

void HMX_profile_short_data11(Profiler* profiler, u32 type, const void* data, u32 length) {
  constexpr u32 kSlot = 7, kStart = 2, kMaxSize = sizeof(ProfileRecord::bytes) - kStart;
  if (!profiler->is_event_enabled(kSlot, type)) return;
  ProfileRecord record = new_record(0xB07'0002 | type << 8);
  if (length > kMaxSize)
    HMX_os_log(kLogDebug, "send_short_data: report_type=%x size=%d buf=%ld", record.code, length,
               long{kMaxSize});
  std::memcpy(record.bytes + kStart, data, std::min(length, kMaxSize));
  HMX_profile_records.push(record);
  check_profile_buffer_level();
}
