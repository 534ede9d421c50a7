// Publishers of reports take no lock. A new callback is appended to the list; a publisher that is running at the same
// time may or may not call it. A removed callback stays readable until all current publishers have finished.
#include "hub/framework/services/reports.h"

#include <algorithm>

#include "hub/framework/log.h"
#include "kernel/threads/semaphore.h"

struct ServiceCallback {
  CallbackKind kind;
  HMX_report_callback function;
  void* context;
  Client owner;
  ServiceCallback* next = nullptr;
  CallbackLatency latency{};

  bool is_same(const ServiceCallback& other) const {
    return kind == other.kind && function == other.function && context == other.context &&
           owner == other.owner;
  }
  void run(const HMX_report& report) {
    latency.start = HMX_timebase_now();
    function(context, report);
    latency.end = HMX_timebase_now();
    const u64 duration = latency.end - latency.start;
    ++latency.calls;
    latency.longest = std::max(latency.longest, static_cast<u32>(duration));
    latency.total += duration;
  }
};

namespace {
constexpr u64 kMaxReportSize = 232;

constinit _ksq_lock lock;  // protects changes of a callback list
constinit _ksq_semaphore everybody_left;
constinit u32 publishers = 0;
constinit bool is_awaited = false;  // whether a thread waits until all publishers have finished

ServiceCallback* load(ServiceCallback* const& link) { return __atomic_load_n(&link, __ATOMIC_ACQUIRE); }

template <typename Use>
void for_each_callback(const ServiceRecord& service, Use use) {
  for (ServiceCallback* at = load(service.callbacks); at; at = load(at->next))
    if (!use(*at)) return;
}

// Returns the link that points to the callback, or the last link.
ServiceCallback** find(ServiceRecord& service, const ServiceCallback& wanted) {
  ServiceCallback** link = &service.callbacks;
  while (*link && !(*link)->is_same(wanted)) link = &(*link)->next;
  return link;
}

ServiceCallback* unlink_callback(ServiceRecord& service, const ServiceCallback& wanted) {
  const LockGuard guard(lock);
  ServiceCallback** const link = find(service, wanted);
  ServiceCallback* const found = *link;
  if (found) __atomic_store_n(link, found->next, __ATOMIC_RELEASE);
  return found;
}

// Waits until all current publishers have finished. Must be called without the lock of the lists: a publisher may be
// running a callback that registers another callback, which needs this lock.
void wait_for_publishers() {
  static constinit _ksq_lock one_at_a_time;
  const LockGuard guard(one_at_a_time);
  __atomic_store_n(&is_awaited, true, __ATOMIC_SEQ_CST);
  while (__atomic_load_n(&publishers, __ATOMIC_SEQ_CST)) ignore(KSQ_semaphore_wait(&everybody_left));
  __atomic_store_n(&is_awaited, false, __ATOMIC_RELAXED);
}

// Returns whether reports of this type may be longer than kMaxReportSize. These types contain audio or similar data,
// and their reports are never copied into a message.
bool may_exceed_max_size(u16 type) { return type == 224 || type == 238 || type == 244 || type == 247; }
}  // namespace

HMX_report_header HMX_report_header_init(u16 type, u64 length, PacketCategory category, u16 tag, u64 time) {
  HMX_report_header header;
  header.size = static_cast<u32>(length);
  header.version = PacketVersion::hub;
  header.kind = static_cast<u8>(static_cast<u8>(category) << 4);
  header.type = type;
  header.sequence = tag;
  header.time = time;
  header.response_size = category == PacketCategory::command ? kMaxAnswerSize : 0;
  return header;
}

IoStatus HMX_service_register_callback(ServiceRecord* service, CallbackKind kind,
                                       HMX_report_callback callback, void* context, Client owner) {
  if (!service || !callback || !context || !owner) return HMX_failure(IoStatus::bad_argument);
  const ServiceCallback wanted{kind, callback, context, owner};
  const LockGuard guard(lock);
  ServiceCallback** const link = find(*service, wanted);
  if (!*link) __atomic_store_n(link, new ServiceCallback(wanted), __ATOMIC_RELEASE);
  return IoStatus::ok;
}

IoStatus HMX_service_unregister_callback(ServiceRecord* service, CallbackKind kind,
                                         HMX_report_callback callback, void* context, Client owner) {
  if (!service || !owner) return HMX_failure(IoStatus::bad_argument);
  ServiceCallback* const found = unlink_callback(*service, {kind, callback, context, owner});
  if (!found) return IoStatus::not_found;
  wait_for_publishers();
  delete found;
  return IoStatus::ok;
}

ReportDelivery::ReportDelivery() { __atomic_add_fetch(&publishers, 1, __ATOMIC_ACQ_REL); }
ReportDelivery::~ReportDelivery() {
  if (__atomic_sub_fetch(&publishers, 1, __ATOMIC_SEQ_CST) == 0 &&
      __atomic_load_n(&is_awaited, __ATOMIC_SEQ_CST))
    ignore(KSQ_semaphore_signal(&everybody_left));
}

void ReportDelivery::send_to_all(CallbackKind kind, const HMX_report& report, HMX_owner_filter filter) const {
  for_each_callback(report.from, [&](ServiceCallback& callback) {
    if (callback.kind == kind && (!filter || filter(report.from.service(), callback.owner)))
      callback.run(report);
    return true;
  });
}

bool ReportDelivery::send_to_owner(Client owner, const HMX_report& report) const {
  bool found = false;
  for_each_callback(report.from, [&](ServiceCallback& callback) {
    found = callback.kind == CallbackKind::data && callback.owner == owner;
    if (found) callback.run(report);
    return !found;
  });
  return found;
}

void HMX_service_publish_filtered(ServiceRecord* service, u16 type, u32 flags, u64 time, Bytes payload,
                                  HMX_owner_filter filter) {
  if (!service) return;
  if (payload.size() > kMaxReportSize && !may_exceed_max_size(type)) HMX_assert_fail(payload.size());
  const HMX_report_header header =
      HMX_report_header_init(type, payload.size(), PacketCategory::report, 0, time);
  if ((type & kServiceDescriptor) == kServiceDescriptor) flags |= kIsSensorSample;
  ReportDelivery().send_to_all(CallbackKind::data, {*service, header, payload, flags}, filter);
}

void HMX_service_publish(ServiceRecord* service, u16 type, u32 flags, u64 time, Bytes payload) {
  HMX_service_publish_filtered(service, type, flags, time, payload, nullptr);
}

u32 HMX_service_callback_latencies(const ServiceRecord& service, std::span<CallbackLatency> out) {
  const ReportDelivery keeps_them;
  u32 count = 0;
  for_each_callback(service, [&](const ServiceCallback& callback) {
    if (count < out.size()) out[count] = callback.latency;
    ++count;
    return true;
  });
  return count;
}
