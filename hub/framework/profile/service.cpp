// Service "profile": gives the host access to the profilers' records.
#include <algorithm>
#include <memory>

#include "hub/framework/dram/event_source.h"
#include "hub/framework/endpoints/peer_buffer.h"
#include "hub/framework/log.h"
#include "hub/framework/logging/packed_log.h"
#include "hub/framework/profile/profiler.h"
#include "hub/framework/profile/queue.h"
#include "hub/framework/services/reply.h"
#include "hub/framework/services/reports.h"
#include "hub/framework/services/table.h"
#include "kernel/memory/cache.h"

namespace {
constexpr u64 kNever = ~u64{0};

template <typename Use>
void for_each_profiler(Use use) {
  for (u32 index = 0; index < kProfilerCount; ++index)
    if (Profiler* const profiler = HMX_profiler_get(index)) use(*profiler);
}

// Parses a hexadecimal number, which ends at the first character that is no digit.
u32 parse_number(std::string_view text) {
  u32 value = 0;
  for (const char c : text) {
    const bool is_digit = c >= '0' && c <= '9';
    if (!is_digit && !(c >= 'a' && c <= 'f')) break;
    value = value << 4 | static_cast<u32>(is_digit ? c - '0' : c - 'a' + 10);
  }
  return value;
}

bool parse_configuration(std::string_view text, ProfileConfiguration& out) {
  constexpr u64 kMaxLength = 63;
  const u64 first = text.find(':'), second = text.find(':', first + 1);
  if (text.size() > kMaxLength || first == text.npos || second == text.npos ||
      text.find(':', second + 1) != text.npos)
    return false;
  out = {parse_number(text),
         parse_number(text.substr(first + 1)),
         ProfileMode::set,
         parse_number(text.substr(second + 1)),
         {}};
  return true;
}

class ProfileService final : public HMXService {
 public:
  IoStatus init(RunLoop& main) override {
    to_host_.setAction<&ProfileService::copy_records_to_host>(this, main);
    session_.init<&ProfileService::end_session>(this);
    main.addEventSource(session_);
    HMX_profile_records.filled = [] { instance().check_profile_buffer_level(); };
    apply_built_in_configuration(Phase::starting);
    return IoStatus::ok;
  }
  void systemReady(RunLoop&) override {
    u32 count = 0;
    for_each_profiler([&](Profiler&) { ++count; });
    HMX_os_log(kLogDebug, "ProfileService ready; num-profilers=%d [thr=%d, size=%d]", count, threshold_,
               ProfileRecords::kCapacity);
    if (const char* const text = HMX_profile_configuration_text())
      HMX_os_log(kLogDebug, "ProfileService cfg=%s", text);
    apply_built_in_configuration(Phase::ready);
  }

  IoStatus getProperty(u32 key, Writer& out, Client client) override {
    switch (key) {
      case kProfileConfiguration: return list(out);
      case kProfileRecords: return get_records(out);
      case kProfileSession: return HMX_reply_u32(out, remaining_session_time());
      case kProfileRecordQueue: return HMX_reply(out, u8{host_memory_ != nullptr});
      case kProfileEnabled: return HMX_reply(out, is_enabled_);
      case kProfileSequenceNumber: return HMX_reply_u32(out, ProfileRecords::last_sequence_number());
      default: return HMXService::getProperty(key, out, client);
    }
  }
  IoStatus setProperty(u32 key, Bytes data, Client client) override {
    Reader reader(data);
    switch (key) {
      case kProfileConfiguration: return configure(data);
      case kProfileSession: {
        const u32 duration = reader.read<u32>();
        if (!is_fully_read(reader)) return HMX_failure(IoStatus::bad_argument);
        start_session(duration);
        return IoStatus::ok;
      }
      case kProfileRecordQueue: {
        const auto location = reader.read<ProfileQueueLocation>();
        return is_fully_read(reader) ? set_queue(location) : HMX_failure(IoStatus::bad_argument);
      }
      case kProfileEnabled: {
        const bool is_enabled = reader.read<u32>();
        if (!is_fully_read(reader)) return HMX_failure(IoStatus::bad_argument);
        is_enabled_ = is_enabled;
        return IoStatus::ok;
      }
      default: return HMXService::setProperty(key, data, client);
    }
  }

  IoStatus processCommand(u32 code, Bytes data, Writer& out) override {
    Reader reader(data);
    switch (code) {
      case kForwardToProfiler: {
        const u32 index = reader.read<u32>();
        reader.read<u32>();
        if (reader.failed() || index >= kProfilerCount) return HMX_failure(IoStatus::bad_argument);
        return HMX_profiler_get(index) ? IoStatus::unsupported : HMX_failure(IoStatus::not_found);
      }
      case kProfileReset: for_each_profiler([](Profiler& profiler) { profiler.reset(); }); [[fallthrough]];
      case kProfileEnd: end_session(); return IoStatus::ok;
      case kProfileFlush: flush(); return IoStatus::ok;
      case kProfileConfigure: return configure(data);
      case kProfileConfigureByText: return configure_by_text(data);
      case kProfileKeepNewest: {
        const u32 count = reader.read<u32>();
        if (!is_fully_read(reader)) return HMX_failure(IoStatus::bad_argument);
        HMX_profile_records.keep_newest_records(count);
        return IoStatus::ok;
      }
      default: return HMXService::processCommand(code, data, out);
    }
  }

 private:
  static ProfileService& instance();
  static bool is_fully_read(const Reader& reader) { return !reader.failed() && !reader.remaining(); }

  static IoStatus configure(Bytes data) {
    if (data.size() % sizeof(ProfileConfiguration)) return HMX_failure(IoStatus::bad_argument);
    for (Reader all(data); all.remaining();)
      if (all.read<ProfileConfiguration>().profiler >= kProfilerCount)
        return HMX_failure(IoStatus::bad_argument);
    IoStatus result = IoStatus::ok;
    for (Reader reader(data); reader.remaining();) {
      const auto wanted = reader.read<ProfileConfiguration>();
      if (Profiler* const profiler = HMX_profiler_get(wanted.profiler)) {
        if (const IoStatus status = profiler->configure(wanted); status != IoStatus::ok)
          return HMX_failure(status);
        continue;
      }
      HMX_os_log(kLogDebug, "Configuring profiler %d failed", wanted.profiler);
      result = IoStatus::unsupported;
    }
    return result;
  }

  // Applies a configuration in the form of a text, which need not end with a zero.
  static IoStatus configure_by_text(Bytes data) {
    const std::string_view text(reinterpret_cast<const char*>(data.data()), data.size());
    clear();
    return apply_configuration_text(text.substr(0, text.find('\0')), Phase::ready);
  }
  static void clear() {
    for_each_profiler([](Profiler& profiler) { profiler.reset(); });
  }

  // Applies the entries of the text that are for this phase: those with a plus sign for `starting`, all others for
  // `ready`. If an entry is invalid, resets all profilers.
  enum class Phase { starting, ready };
  static IoStatus apply_configuration_text(std::string_view text, Phase phase) {
    while (!text.empty()) {
      const std::string_view entry = text.substr(0, text.find(','));
      const bool is_early = entry.starts_with('+'), is_meant = is_early == (phase == Phase::starting);
      ProfileConfiguration wanted;
      if (!parse_configuration(entry.substr(is_early), wanted) ||
          (is_meant && configure(bytes_of(wanted)) != IoStatus::ok)) {
        clear();
        return HMX_failure(IoStatus::error);
      }
      text.remove_prefix(std::min(entry.size() + 1, text.size()));
    }
    return IoStatus::ok;
  }
  static void apply_built_in_configuration(Phase phase) {
    if (const char* const text = HMX_profile_configuration_text())
      ignore(apply_configuration_text(text, phase));
  }

  static IoStatus list(Writer& out) {
    bool fits = true;
    for_each_profiler([&](Profiler& profiler) { fits = profiler.list(out) && fits; });
    return fits ? IoStatus::ok : HMX_failure(IoStatus::no_memory);
  }

  static IoStatus get_records(Writer& out) {
    for (ProfileRecord record;
         out.remaining() >= sizeof record && HMX_profile_records.read_records({&record, 1});)
      out.write(record);
    return IoStatus::ok;
  }

  u32 remaining_session_time() const {
    if (session_end_ == kNever) return 0;
    const u64 now = HMX_get_time();
    return now > session_end_ ? ~u32{0} : static_cast<u32>(session_end_ - now);
  }
  void start_session(u32 duration) {
    session_.stop();
    session_end_ = duration ? HMX_get_time() + duration : kNever;
    if (duration) session_.signal_after(duration);
  }
  void end_session() {
    session_.stop();
    session_end_ = kNever;
    ProfileRecord marker{};
    marker.sequence = ProfileRecords::next_sequence_number();
    marker.time = HMX_get_time();
    HMX_profile_records.push(marker);
    flush();
  }

  IoStatus set_queue(const ProfileQueueLocation& location) {
    delete std::exchange(host_memory_, nullptr);
    if (!location.is_enabled) {
      start_session(0);
      return IoStatus::ok;
    }
    auto memory = std::make_unique<PeerBuffer>();
    if (location.size <= sizeof(ProfileRecordQueue) || !memory->map(location.address, location.size))
      return HMX_failure(IoStatus::error);
    const auto& queue = *reinterpret_cast<const ProfileRecordQueue*>(memory->bytes().data());
    const u32 size = queue.size;
    const u64 room = memory->bytes().size() - sizeof(ProfileRecordQueue);
    if (size > room || size < 2 * sizeof(ProfileRecord)) return HMX_failure(IoStatus::error);
    slots_ = size / u32{sizeof(ProfileRecord)};
    next_ = queue.written / u32{sizeof(ProfileRecord)} % slots_;
    threshold_ = std::min(threshold_, slots_ / 2);
    host_memory_ = memory.release();
    return IoStatus::ok;
  }

  void check_profile_buffer_level() {
    if (HMX_profile_records.count() > threshold_) flush();
  }
  void flush() {
    if (host_memory_) to_host_.request();
  }

  // Copies records into the host's queue. The indices in the host's memory are not trusted; they only limit how many
  // records are copied.
  void copy_records_to_host() {
    if (!host_memory_) return;
    std::byte* const memory = host_memory_->bytes().data();
    ProfileRecordQueue& queue = *reinterpret_cast<ProfileRecordQueue*>(memory);
    KSQ_dcache_invalidate(&queue.read, sizeof queue.read);
    const u32 read = *const_cast<volatile u32*>(&queue.read) / u32{sizeof(ProfileRecord)} % slots_;
    for (u32 next = (next_ + 1) % slots_; next != read; next = (next_ + 1) % slots_) {
      std::byte* const slot = memory + sizeof queue + next_ * sizeof(ProfileRecord);
      ProfileRecord record;
      if (!HMX_profile_records.read_records({&record, 1})) break;
      std::ranges::copy(bytes_of(record), slot);
      KSQ_cache_clean(slot, sizeof record);
      next_ = next;
    }
    __atomic_store_n(&queue.written, next_ * u32{sizeof(ProfileRecord)}, __ATOMIC_RELEASE);
    KSQ_cache_clean(&queue.written, sizeof queue.written);
    ProfileRecord report{};
    report.code = kProfileReportCode;
    report.time = HMX_get_time();
    HMX_service_publish(record, kProfileReportType, 0, HMX_get_time(), bytes_of(report));
  }

  DRAMRunLoopEventSource2 to_host_;
  TimerRunLoopEventSource session_{};
  u64 session_end_ = kNever;
  PeerBuffer* host_memory_ = nullptr;
  u32 slots_ = 0, next_ = 0;  // number of slots in the host's queue, and the next one to write
  u32 threshold_ = ProfileRecords::kCapacity / 2;
  u8 is_enabled_ = false;
};

constinit ProfileService service;
ProfileService& ProfileService::instance() { return service; }
}  // namespace

[[gnu::weak]] const char* HMX_profile_configuration_text() { return nullptr; }

SERVICE(profile, service);
