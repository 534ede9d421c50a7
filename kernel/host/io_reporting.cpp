#include "kernel/host/io_reporting.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "kernel/assert.h"
#include "kernel/host/route_table.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/mc.h"
#include "kernel/memory/page.h"
#include "kernel/protocol/buffer_word.h"
#include "kernel/threads/wait.h"
#include "kernel/trace/pulvo.h"

namespace {
constexpr u32 kBufferMemoryFlags = KSQ_MC_CACHED | KSQ_MC_TRANSIENT;

// Describes a channel. Stored separately from the channel's record in the buffer, since the host can overwrite the
// record and withdraw the buffer.
struct Channel {
  IoReportChannel head;
  KSQ_ioreport_channel::Provider read;
  void* context;
  u64 offset;  // offset of the channel's record in the buffer
  Channel* next;
  u64 element_names[];
};

struct {
  _ksq_endpoint_handle endpoint = 0;
  KSQ_workloop* workloop = nullptr;
  KSQ_event_source source{};
  // Answers of the host. A thread that needs the buffer sets `awaits_buffer`, sends the request, and sleeps until the
  // answer is in `offer` and `awaits_buffer` is cleared. The host acknowledges the channels one by one.
  bool awaits_buffer = false;
  SharedBuffer offer;
  // Numbers of channels announced to the host and acknowledged by it so far.
  std::atomic<u32> announced = 0, acknowledged = 0;
  // The host has stopped the endpoint, and may have discarded messages that it had not answered yet.
  bool may_have_lost_messages = false;

  _ksq_lock lock;  // protects the following members
  KSQ_mc_cookie mapping = nullptr;
  u8* buffer = nullptr;
  u64 size = 0, used = 0;
  Channel* channels = nullptr;  // in the order of registration
  Channel** end = &channels;
} state;

IoReportHeader& header() { return *reinterpret_cast<IoReportHeader*>(state.buffer); }

class ChannelRecord {
 public:
  explicit ChannelRecord(const Channel& channel)
      : at_(state.buffer + channel.offset), kind_(channel.head.kind) {}
  IoReportChannel& head() const { return *reinterpret_cast<IoReportChannel*>(at_); }
  u64& value() const { return *reinterpret_cast<u64*>(values()); }
  IoReportState& state_value(u32 index) const { return reinterpret_cast<IoReportState*>(values())[index]; }
  IoReportElement& element(u32 index) const { return reinterpret_cast<IoReportElement*>(values())[index]; }
  u64& element_name(u32 index) const {
    return kind_ == kIoReportState ? state_value(index).name : element(index).name;
  }

 private:
  u8* values() const { return at_ + sizeof(IoReportChannel); }
  u8* at_;
  u32 kind_;  // a copy, since the host can overwrite the record
};

void sample(const Channel& channel) {
  const ChannelRecord record(channel);
  const u32 count = channel.head.count;
  switch (channel.head.kind) {
    case kIoReportSimple: record.value() = channel.read.simple(channel.context); break;
    case kIoReportState:
      for (u32 i = 0; i < count; ++i) {
        u64 second = 0;
        record.state_value(i).first = channel.read.state(channel.context, i, &second);
        record.state_value(i).second = second;
      }
      break;
    case kIoReportArray:
      for (u32 i = 0; i < count; ++i) record.element(i).value = channel.read.array(channel.context, i);
      break;
  }
}

void send(u64 message) {
  const KSQ_status status = KSQ_mbi_endpoint_send_msg(state.endpoint, message, KSQ_WAIT_FOREVER);
  KSQ_CHECK(status == KSQ_ST_OK, "KSQ_ST_OK == status");
}

void flush() {
  header().time = _ksq_timebase_now();
  const u64 changed = round_up(state.used, _ksq_cache_largest_line_size());
  const KSQ_status status = KSQ_mc_release_subrange(state.mapping, 0, changed);
  KSQ_CHECK(status == KSQ_ST_OK, "(KSQ_ST_OK == status)");
}

// Announces a new channel to the host and waits for the answer. No lock is held here, since the host may never answer.
void announce_channel() {
  const u32 number = ++state.announced;
  send(kIoReportChannelAddedMessage);
  wait_until(&state, [&] { return static_cast<s32>(state.acknowledged - number) >= 0; });
}

void count_acknowledgement() {
  if (state.acknowledged != state.announced) ++state.acknowledged;
}

// Ends all waits for acknowledgements of channels: those that are missing when the core is about to sleep will never
// arrive.
void cancel_report_waits() {
  state.acknowledged = +state.announced;
  ignore(_ksq_thread_wakeup_all(&state));
}

bool has_named_elements(const Channel& channel) { return channel.head.kind != kIoReportSimple; }

Channel* make_channel(const KSQ_ioreport_channel& from) {
  auto* const channel = static_cast<Channel*>(std::calloc(1, sizeof(Channel) + from.count * sizeof(u64)));
  if (!channel) return nullptr;
  channel->head = {.id = from.id,
                   .kind = from.kind,
                   .category = from.category,
                   .name = {},
                   .group = {},
                   .unit = from.unit,
                   .provider = reinterpret_cast<u64>(from.provider.simple),
                   .context = reinterpret_cast<u64>(from.context),
                   .count = from.count,
                   .flags = 0};
  std::strncpy(channel->head.name, from.name, sizeof channel->head.name);
  std::strncpy(channel->head.group, from.group, sizeof channel->head.group);
  for (u32 i = 0; i < std::min(from.element_name_count, from.count); ++i)
    channel->element_names[i] = pack_name(from.element_names[i]);
  channel->read = from.provider;
  channel->context = from.context;
  return channel;
}

// Places the channel behind the existing ones in the host's buffer.
KSQ_status append_channel_to_buffer(Channel& channel) {
  const u64 length = sizeof(IoReportChannel) + ioreport_values_size(channel.head.kind, channel.head.count);
  channel.offset = 0;
  if (length > state.size - state.used) return KSQ_ST_NO_MEMORY;
  const TransientWindow window;
  channel.offset = state.used;
  state.used += length;
  const ChannelRecord record(channel);
  record.head() = channel.head;
  if (has_named_elements(channel))
    for (u32 i = 0; i < channel.head.count; ++i) {
      record.element_name(i) = channel.element_names[i];
      if (channel.element_names[i]) record.head().flags |= IoReportChannel::kNamesChangedFlag;
    }
  ++header().channel_count;
  sample(channel);
  flush();
  return KSQ_ST_OK;
}

// The caller must hold `state.lock`.
KSQ_status append(const KSQ_ioreport_channel& description) {
  // Once there are channels, the buffer is only missing until the next power-up.
  if (!state.buffer && !state.channels) return KSQ_ST_NOT_READY;
  Channel* const channel = make_channel(description);
  if (!channel) return KSQ_ST_NO_MEMORY;
  // The channel must be in the list before append_channel_to_buffer() calls the provider, since the provider may name
  // elements of the channel. It stays there even if the buffer is full, since a later buffer can be larger.
  *std::exchange(state.end, &channel->next) = channel;
  return state.buffer ? append_channel_to_buffer(*channel) : KSQ_ST_OK;
}

KSQ_status _ksq_ioreport_add(const KSQ_ioreport_channel& channel) {
  if (!state.workloop) return KSQ_ST_NOT_READY;
  KSQ_status status;
  bool had_buffer;
  {
    const GateGuard gate(*state.workloop);
    const LockGuard guard(state.lock);
    had_buffer = state.buffer;
    status = append(channel);
  }
  // If there was no buffer, or is none now, request_buffer() announces the channel.
  if (status == KSQ_ST_OK && had_buffer && state.buffer) announce_channel();
  return status;
}

// Handles the host's messages. Called in interrupt context.
bool receive(void*, u64 message) {
  switch (IoReportRequest{message}.command) {
    case kIoReportSetBuffer:
      if (std::exchange(state.awaits_buffer, false)) state.offer = decode_buffer(message);
      break;
    case kIoReportAcknowledge: count_acknowledgement(); break;
    default: ignore(_ksq_event_source_signal(&state.source)); return false;
  }
  ignore(_ksq_thread_wakeup_all(&state));
  return true;
}

// Updates all channels in the host's buffer. Without a buffer, the request is ignored.
void refresh() {
  const LockGuard guard(state.lock);
  if (!state.buffer) return;
  const TransientWindow window;
  for (const Channel* channel = state.channels; channel; channel = channel->next)
    if (channel->offset) sample(*channel);
  flush();
  ignore(_ksq_mbi_endpoint_answer(state.endpoint, kIoReportRefreshedMessage));
}

u64 buffer_request() { return encode_buffer({0, kIoReportBufferSize}); }

// After the host has started the endpoint again, repeats the messages that it has not answered.
void repeat_lost_messages() {
  if (!state.may_have_lost_messages || !_ksq_mbi_endpoint_is_started(state.endpoint)) return;
  state.may_have_lost_messages = false;
  if (state.awaits_buffer) ignore(_ksq_mbi_endpoint_answer(state.endpoint, buffer_request()));
  for (u32 missing = state.announced - state.acknowledged; missing; --missing)
    ignore(_ksq_mbi_endpoint_answer(state.endpoint, kIoReportChannelAddedMessage));
}

u32 serve_requests(void*) {
  for (IoReportRequest request; KSQ_mbi_endpoint_receive_msg(state.endpoint, &request.word, 0) == KSQ_ST_OK;)
    if (request.command == kIoReportRefresh) refresh();
  repeat_lost_messages();
  return 0;
}

// Adds the next channel that is missing in the new buffer, starting at `position`. Returns false if there is none.
bool append_next_channel(Channel**& position) {
  const GateGuard gate(*state.workloop);
  const LockGuard guard(state.lock);
  while (Channel* const channel = *position) {
    position = &channel->next;
    if (!channel->offset && append_channel_to_buffer(*channel) == KSQ_ST_OK) return true;
  }
  return false;
}

// Waits without a time limit, which delays the change of the power state: the host has to provide the buffer before it
// is told that the coprocessor is on (kernel/protocol/management_word.h).
void request_buffer() {
  state.awaits_buffer = true;
  state.may_have_lost_messages = false;
  if (KSQ_mbi_endpoint_send_msg(state.endpoint, buffer_request(), KSQ_WAIT_FOREVER) != KSQ_ST_OK) return;
  wait_until(&state, [] { return !state.awaits_buffer; });
  void* address = nullptr;
  if (state.offer.size < sizeof(IoReportHeader) ||
      KSQ_mc_register_remote(state.offer.address, state.offer.size, &address, &state.mapping,
                             kBufferMemoryFlags) != KSQ_ST_OK)
    return;  // no reports until the next power-up
  {
    const LockGuard guard(state.lock);
    const TransientWindow window;
    state.buffer = static_cast<u8*>(address);
    state.size = state.offer.size;
    state.used = sizeof(IoReportHeader);
    std::memset(address, 0, state.size);
    KSQ_cache_clean_invalidate(address, state.size);
    header().magic = IoReportHeader::kMagic;
    flush();
  }
  send(kIoReportFormattedMessage);
  for (Channel** at = &state.channels; append_next_channel(at);) announce_channel();
}

void release_buffer() {
  const LockGuard guard(state.lock);
  if (!state.buffer) return;
  for (Channel* channel = state.channels; channel; channel = channel->next) channel->offset = 0;
  ignore(KSQ_mc_destroy(state.mapping));
  state.buffer = nullptr;
}

void on_power_changed(void*, const KSQ_power_change& change) {
  if (change.is_power_down() && !change.is_idle) cancel_report_waits();
  if (!change.resets_session) return;
  if (change.is_power_up()) request_buffer();
  if (change.is_power_down()) release_buffer();
}
}  // namespace

KSQ_status _ksq_ioreport_start(u32 route, KSQ_workloop* workloop) {
  _ksq_pulvo_account(true);
  state.endpoint = endpoint_handle(route, KSQ_EP_REPORT);
  _ksq_event_source_init(&state.source, serve_requests, nullptr);
  KSQ_status status = _ksq_workloop_add_event_source(workloop, &state.source);
  if (status != KSQ_ST_OK) return status;
  state.workloop = workloop;
  const auto on_change = [](void*, bool started) {
    if (started)
      ignore(_ksq_event_source_signal(&state.source));
    else
      state.may_have_lost_messages = true;
  };
  status = _ksq_mbi_endpoint_watch(state.endpoint, on_change, nullptr);
  if (status != KSQ_ST_OK) return status;
  status = KSQ_mbi_endpoint_attach(state.endpoint, receive, nullptr);
  return status != KSQ_ST_OK ? status : _ksq_power_register_sleep_callback(on_power_changed, nullptr);
}

namespace {
KSQ_status add_channel_of_kind(IoReportKind kind, KSQ_ioreport_channel channel,
                               KSQ_ioreport_channel::Provider provider, void* context) {
  u32 fewest_elements = 1;
  switch (kind) {
    case kIoReportSimple: channel.count = 1; break;
    case kIoReportState: fewest_elements = 2; break;
    case kIoReportArray: break;
    default: return KSQ_ST_INVALID;
  }
  if (channel.count < fewest_elements) return KSQ_ST_INVALID;
  channel.kind = kind;
  channel.provider = provider;
  channel.context = context;
  return _ksq_ioreport_add(channel);
}
}  // namespace

KSQ_status _ksq_ioreport_add_simple(const KSQ_ioreport_channel* channel, KSQ_ioreport_value read,
                                    void* context) {
  return add_channel_of_kind(kIoReportSimple, *channel, {.simple = read}, context);
}

KSQ_status _ksq_ioreport_add_state(const KSQ_ioreport_channel* channel, KSQ_ioreport_state_value read,
                                   void* context) {
  return add_channel_of_kind(kIoReportState, *channel, {.state = read}, context);
}

KSQ_status _ksq_ioreport_add_array(const KSQ_ioreport_channel* channel, KSQ_ioreport_array_value read,
                                   void* context) {
  return add_channel_of_kind(kIoReportArray, *channel, {.array = read}, context);
}

KSQ_status _ksq_ioreport_register_channel(const KSQ_ioreport_channel* channel) {
  return add_channel_of_kind(channel->kind, *channel, channel->provider, channel->context);
}

KSQ_status _ksq_state_report_register(const KSQ_state_report* report, KSQ_ioreport_value read, void* value) {
  if (report->kind != kIoReportSimple) return KSQ_ST_INVALID;
  const KSQ_ioreport_channel channel{
      .id = report->id, .name = report->name, .group = report->group, .category = 2};
  return _ksq_ioreport_add_simple(&channel, read, value);
}

namespace {
void name_element(Channel& channel, u32 index, const char* text) {
  const u64 name = pack_name(text);
  if (channel.element_names[index] == name) return;
  channel.element_names[index] = name;
  if (!channel.offset) return;
  const ChannelRecord record(channel);
  record.element_name(index) = name;
  record.head().flags |= IoReportChannel::kNamesChangedFlag;
}
}  // namespace

KSQ_status _ksq_ioreport_set_element_names(u64 id, u32 first, u32 count, const char* const* texts) {
  const LockGuard guard(state.lock);
  for (Channel* channel = state.channels; channel; channel = channel->next) {
    if (channel->head.id != id) continue;
    if (!has_named_elements(*channel)) return KSQ_ST_BAD_STATE;
    for (u32 i = 0; i < count && first + i < channel->head.count; ++i)
      name_element(*channel, first + i, texts[i]);
    return KSQ_ST_OK;
  }
  return state.buffer ? KSQ_ST_NOT_FOUND : KSQ_ST_NO_DEVICE;
}

KSQ_status _ksq_ioreport_set_element_name(u64 id, u32 index, const char* text) {
  return _ksq_ioreport_set_element_names(id, index, 1, &text);
}
