#include "host/neural/host.h"

#include <algorithm>
#include <array>
#include <bit>
#include <utility>

#include "chip/neural.h"
#include "host/text.h"

namespace host {

namespace {
std::string describe_scratch_word(u32 index, bool from_host, u32 value) {
  constexpr u32 kMaxCount = 4096;
  switch (index) {
    case kScratchChannels:
      if (from_host) return print("boot record at %#x", value);
      if (value == kHandshakeValue) return "asleep";
      return value < kMaxCount ? print("%u channels", value) : print("channel table at %#x", value);
    case kScratchChannelTableSize: return print("in a table of %u bytes", value);
    case kScratchChannelRowSize: return print("with rows of %u bytes", value);
    case kScratchHeapSize:
      if (from_host) return "go";
      return value ? print("wants at least %u KB of memory", value >> 10) : "goes on";
    case kScratchHandshake: return from_host ? "agreed" : "your turn";
    default: return print("%#x", value);
  }
}

// Describes a command or a query by its header, which both begin with. `results` are the names of the statuses.
std::string describe_header(bool from_host, u64 word, const std::array<const char*, 3>& results) {
  const auto header = std::bit_cast<CommandHeader>(word);
  if (from_host) return print("%#x", header.id);
  const u32 result = header.acknowledgement;
  return print("%#x: %s", header.id, result < results.size() ? results[result] : "unknown status");
}

std::string describe_event(const Buffer& message) {
  const auto& header = message.at<HostCallHeader>();
  if (header.id != CVRB_CMD_PROGRAM_EVENT) return print("%#x", header.id);
  const auto& event = message.at<ProgramEvent>();
  constexpr const char* kStatuses[] = {"started", "done", "failed"};
  const char* const status = event.status < std::size(kStatuses) ? kStatuses[event.status] : "unknown status";
  return print("call %lu of process %u: %s", event.uuid, event.process, status);
}
}  // namespace

NeuralHost::NeuralHost(Session& session, soc::NeuralPlatform& platform)
    : session_(session), platform_(platform) {
  platform_.on_scratch = [this](u32 index, u32 value) { on_register_written(index, value); };
  for (u32 i = 0; i < soc::NeuralPlatform::kScratchRegisterCount; ++i)
    session_.protocols[kFirstScratchEndpoint + i] = {
        "scratch " + std::to_string(i), [i](bool from_host, u64 word) {
          return describe_scratch_word(i, from_host, static_cast<u32>(word));
        }};
  set_channel_descriptions();
  platform_.on_doorbells = [this](u32) {
    session_.chip.core.schedule_after(Mailbox::kLatency, [this] {
      read_log_texts();
      read_events();
      read_buffers();
      serve_memory_request();
    });
  };
}

void NeuralHost::set_channel_descriptions() {
  session_.protocols[kFirstChannelEndpoint + kTerminalChannel] = {
      "text", [this](bool, u64 word) { return lines_.at(word - 1); }};
  session_.protocols[kFirstChannelEndpoint + kMemoryChannel] = {
      "memory", [](bool from_host, u64 word) {
        if (from_host)
          return word ? print("at %#llx", static_cast<unsigned long long>(word)) : std::string("none");
        std::string tag;
        for (int shift = 56; shift >= 32; shift -= 8)
          if (const char letter = static_cast<char>(word >> shift)) tag += letter;
        return tag.empty() ? "has some back" : print("%u bytes for %s", static_cast<u32>(word), tag.c_str());
      }};
  session_.protocols[kFirstChannelEndpoint + kDebugChannel] = {
      "query", [](bool from_host, u64 word) {
        return describe_header(from_host, word, {"answered", "not found", "unknown query"});
      }};
  session_.protocols[kFirstChannelEndpoint + kCommandChannel] = {
      "command", [](bool from_host, u64 word) {
        return describe_header(from_host, word, {"done", "failed", "refused"});
      }};
  session_.protocols[kFirstChannelEndpoint + kEventChannel] = {
      "event", [](bool, u64) { return std::string("message returned"); }};
}

void NeuralHost::on_register_written(u32 index, u32 value) {
  session_.mailbox.record_word(false, kFirstScratchEndpoint + index, value);
  if (index == kScratchStart && value == 0 && stage_ == start_command_sent) stage_ = running;
  if (value != kHandshakeValue) return;
  if (index == kScratchAsleep) stage_ = asleep;
  if (index == kScratchHandshake && stage_ == asleep)
    stage_ = running;
  else if (index == kScratchHandshake)
    session_.chip.core.schedule_after(Mailbox::kLatency, [this] { answer(); });
}

void NeuralHost::wake() { session_.chip.start(chip::kNeuralImageAddress); }

void NeuralHost::answer() {
  if (stage_ == boot_record_sent) return read_channels();
  send_boot_record();
}

Buffer NeuralHost::allocate(u64 size) {
  if (!packing) return session_.memory.allocate(size);
  constexpr u64 kSize = 64 << 20;
  if (packed_.bytes.empty()) packed_ = session_.memory.allocate(kSize);
  next_ = (next_ + packing - 1) / packing * packing;
  const Buffer buffer = session_.memory.at(packed_.address + next_, size);
  next_ += size;
  if (next_ > kSize) throw std::runtime_error(print("the host's packed buffers exceed %lu bytes", kSize));
  return buffer;
}
// While buffers are being packed, only the memory of the buffer that was allocated last can be reused.
void NeuralHost::release(const Buffer& buffer) {
  if (!packing) return session_.memory.release(buffer);
  if (buffer.address + buffer.bytes.size() == packed_.address + next_)
    next_ = buffer.address - packed_.address;
}

void NeuralHost::send_boot_record() {
  channel_count_ = platform_.scratch(kScratchChannels);
  const u64 size = std::max(sizeof(BootRecord), offsetof(BootRecord, arguments) + 4 * arguments.size());
  const Buffer record = boot_record ? session_.memory.at(boot_record, size) : allocate(size);
  auto& content = record.at<BootRecord>();
  content.channel_table = allocate(platform_.scratch(kScratchChannelTableSize)).address;
  if (extra_heap_size) content.extra_heap = allocate(extra_heap_size).address;
  content.extra_heap_size = extra_heap_size;
  content.physical_base = physical_base;
  content.argument_count = static_cast<u32>(arguments.size());
  std::ranges::copy(std::as_bytes(std::span(arguments)),
                    record.bytes.begin() + offsetof(BootRecord, arguments));
  stage_ = boot_record_sent;
  write_register(kScratchChannels, static_cast<u32>(record.address));
  write_register(kScratchHandshake, ~kHandshakeValue);
}

void NeuralHost::read_channels() {
  channel_table_ = platform_.scratch(kScratchChannels);
  const Buffer rows = session_.memory.at(channel_table_, channel_count_ * sizeof(ChannelRow));
  channels_ = {&rows.at<ChannelRow>(), channel_count_};
  rings_.clear();
  for (const ChannelRow& channel : channels_) {
    const Buffer entries = session_.memory.at(channel.entries, channel.entry_count * sizeof(ChannelEntry));
    rings_.emplace_back(std::span(&entries.at<ChannelEntry>(), channel.entry_count), channel.direction,
                        Ring::kHost);
  }
  stage_ = start_command_sent;
  write_register(kScratchStart, kHandshakeValue);
}

void NeuralHost::send(ChannelIndex channel, const Message& message, u64 word) {
  session_.mailbox.record_word(true, kFirstChannelEndpoint + channel, word);
  if (!rings_.at(channel).send(message))
    throw std::runtime_error(
        print("channel %u is full: the firmware has not returned its entries", u32{channel}));
  platform_.ring(channel);
}

void NeuralHost::read_log_texts() {
  while (const auto message = rings_.at(kTerminalChannel).receive()) {
    const Buffer text = session_.memory.at(message->address, message->length);
    const std::string_view line(reinterpret_cast<const char*>(text.bytes.data()), text.bytes.size());
    texts += line;
    lines_.emplace_back(line.substr(0, line.find_last_not_of("\n\0") + 1));
    rings_[kTerminalChannel].send({});
    session_.mailbox.record_word(false, kFirstChannelEndpoint + kTerminalChannel, lines_.size());
  }
}

void NeuralHost::read_events() {
  while (const auto message = rings_.at(kEventChannel).receive()) {
    const Buffer event = session_.memory.at(message->address - physical_base, message->length);
    if (session_.on_statement)
      session_.on_statement({session_.chip.core.now(), false, "event", describe_event(event)});
    handle_event(event);
    unreturned_messages_.push_back(*message);
    if (!is_event_reading_suspended_) release_received_messages();
  }
}

void NeuralHost::release_received_messages() {
  for (const Message& message : std::exchange(unreturned_messages_, {})) send(kEventChannel, message, 0);
}
void NeuralHost::set_event_reading_suspended(bool on) {
  is_event_reading_suspended_ = on;
  if (on) return;
  release_received_messages();
  read_buffers();
}

void NeuralHost::provide_buffer(u32 pool, const Buffer& plane, u32 tag) {
  send(kBuffersToFirmwareChannel, {plane.address, tag, pool}, plane.address);
}
void NeuralHost::provide_buffers(const BufferMessage& buffers) {
  const Buffer message = session_.memory.allocate(sizeof buffers);
  message.at<BufferMessage>() = buffers;
  send(kBuffersToFirmwareChannel, {message.address, sizeof buffers, kBufferMessageFlag}, message.address);
}
void NeuralHost::read_buffers() {
  while (const auto allocation = rings_.at(kBuffersToFirmwareChannel).receive())
    if (allocation->address)
      session_.memory.release(session_.memory.at(allocation->address, sizeof(BufferMessage)));
  if (is_event_reading_suspended_) return;
  while (const auto message = rings_.at(kBuffersToHostChannel).receive()) {
    returned_buffers.push_back(
        {message->argument, session_.memory.at(message->address, message->length).at<BufferMessage>()});
    send(kBuffersToHostChannel, *message, 0);
  }
}

void NeuralHost::handle_event(const Buffer& message) {
  switch (message.at<HostCallHeader>().id) {
    case CVRB_CMD_PROGRAM_EVENT:
      events.push_back(message.at<ProgramEvent>());
      if (on_event) on_event(events.back());
      return;
    case CVRB_CMD_DBG_EVENT: debug_events.push_back(message.at<DebugEvent>()); return;
    case CVRB_CMD_CH_RESET_NOTIFICATION: resets.push_back(message.at<ResetNotification>()); return;
    case CVRB_CMD_CH_SIGNPOST_NOTIFICATION_GROUP: {
      const auto& group = message.at<TraceGroup>();
      trace_points.insert(trace_points.end(), group.points, group.points + group.count);
      return;
    }
    case CVRB_CMD_BACK_CHANNEL_RPC:
      return serve_file(session_.memory.at(message.address, sizeof(FileCall)).at<FileCall>());
    default: return;
  }
}

void NeuralHost::serve_file(FileCall& call) {
  std::vector<std::byte>& file = files[std::string(call.name, call.name_length)];
  if (call.function == FileCall::kInformation) {
    call.value = static_cast<u32>(file.size());
    return;
  }
  const Buffer data = session_.memory.at(call.data, call.length);
  if (call.function == FileCall::kWrite) {
    if (!call.last) file.clear();
    file.insert(file.end(), data.bytes.begin(), data.bytes.end());
  } else if (call.value < file.size()) {
    const u64 length = std::min<u64>(call.length, file.size() - call.value);
    std::copy_n(file.begin() + call.value, length, data.bytes.begin());
  }
}

void NeuralHost::serve_memory_request() {
  while (const auto request = rings_.at(kMemoryChannel).receive()) {
    session_.mailbox.record_word(false, kFirstChannelEndpoint + kMemoryChannel,
                                 request->argument << 32 | request->length);
    if (const auto returned = allocations.extract(request->address)) release(returned.mapped());
    const u64 address = request->address ? 0 : allocate_for_firmware(request->length);
    send(kMemoryChannel, {address, request->length, request->argument}, address);
  }
}

u64 NeuralHost::allocate_for_firmware(u64 size) {
  if (size > allocatable_bytes) return 0;
  allocatable_bytes -= size;
  const Buffer allocation = allocate(size);
  allocations[allocation.address] = allocation;
  return allocation.address;
}

// Returns the header of a command or a query; 0 if the message has none.
u64 NeuralHost::header_of(const Message& message) const {
  const Buffer header = session_.memory.at(message.address, sizeof(CommandHeader));
  return header.bytes.empty() ? 0 : std::bit_cast<u64>(header.at<CommandHeader>());
}

std::optional<Message> NeuralHost::read_reply(ChannelIndex channel) {
  const auto reply = rings_.at(channel).receive();
  if (reply) session_.mailbox.record_word(false, kFirstChannelEndpoint + channel, header_of(*reply));
  return reply;
}

Message NeuralHost::exchange(ChannelIndex channel, const Message& question) {
  send(channel, question, header_of(question));
  // Longer than the two seconds after which the firmware regards a network as hung. Some replies wait for that.
  constexpr soc::Time kTimeout = 5 * soc::kSecond;
  std::optional<Message> reply;
  const auto has_reply = [&] {
    reply = read_reply(channel);
    return reply.has_value();
  };
  if (!session_.run_until(has_reply, kTimeout))
    throw std::runtime_error(print("the firmware sends no reply on channel %u within %s s", u32{channel},
                                   seconds(kTimeout).c_str()));
  return *reply;
}

void NeuralHost::exchange_all(std::span<const Buffer> commands) {
  const u64 most = channels_[kCommandChannel].entry_count;
  std::size_t answered = 0;
  for (std::size_t sent = 0; answered < commands.size();) {
    for (; sent < commands.size() && sent - answered < most; ++sent) {
      const u64 size = commands[sent].bytes.size();
      const Message command{commands[sent].address, size, size};
      send(kCommandChannel, command, header_of(command));
    }
    if (!session_.run_until([&] { return read_reply(kCommandChannel).has_value(); }, soc::kSecond))
      throw std::runtime_error(
          print("the firmware has answered only %zu of %zu commands", answered, commands.size()));
    ++answered;
  }
}

void NeuralHost::write_register(ScratchRegister index, u32 value) {
  platform_.set_scratch(index, value);
  session_.mailbox.record_word(true, kFirstScratchEndpoint + index, value);
}

}  // namespace host
