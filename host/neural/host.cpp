#include "host/neural/host.h"

#include <algorithm>

#include "host/text.h"

namespace host {

namespace {
std::string describe_scratch_word(u32 index, bool from_host, u32 value) {
  constexpr u32 kLargestCount = 4096;
  switch (index) {
    case kScratchChannels:
      if (from_host) return print("boot record at %#x", value);
      return value < kLargestCount ? print("%u channels", value) : print("channel table at %#x", value);
    case kScratchTableSize: return print("in a table of %u bytes", value);
    case kScratchRowSize: return print("with rows of %u bytes", value);
    case kScratchHeapSize:
      if (from_host) return "go";
      return value ? print("wants at least %u KB of memory", value >> 10) : "goes on";
    case kScratchStep: return from_host ? "agreed" : "your turn";
    default: return print("%#x", value);
  }
}
}  // namespace

NeuralHost::NeuralHost(Session& session, soc::NeuralPlatform& platform)
    : session_(session), platform_(platform) {
  platform_.on_scratch = [this](u32 index, u32 value) { hear(index, value); };
  for (u32 i = 0; i < soc::NeuralPlatform::kScratchRegisters; ++i)
    session_.languages[kScratchEndpoint + i] = {
        "scratch " + std::to_string(i), [i](bool from_host, u64 word) {
          return describe_scratch_word(i, from_host, static_cast<u32>(word));
        }};
}

void NeuralHost::hear(u32 index, u32 value) {
  session_.mailbox.note(false, kScratchEndpoint + index, value);
  if (index == kScratchStep && value == kHandshake)
    session_.chip.core.after(Mailbox::kLatency, [this] { answer(); });
  if (index == kScratchGo && value == 0 && stage_ == gave_go) stage_ = running;
}

void NeuralHost::answer() {
  if (stage_ == gave_record) return take_channels();
  give_record();
}

void NeuralHost::give_record() {
  channel_count_ = platform_.scratch(kScratchChannels);
  const Buffer record = session_.memory.allocate(offsetof(BootRecord, arguments) + 4 * arguments.size());
  auto& content = record.at<BootRecord>();
  content.channel_table = session_.memory.allocate(platform_.scratch(kScratchTableSize)).address;
  if (extra_heap_size) content.extra_heap = session_.memory.allocate(extra_heap_size).address;
  content.extra_heap_size = extra_heap_size;
  content.argument_count = static_cast<u32>(arguments.size());
  std::ranges::copy(std::as_bytes(std::span(arguments)),
                    record.bytes.begin() + offsetof(BootRecord, arguments));
  stage_ = gave_record;
  say(kScratchChannels, static_cast<u32>(record.address));
  say(kScratchStep, ~kHandshake);
}

// Where the host asks, every entry is ours at first.
void NeuralHost::take_channels() {
  constexpr u64 kHostsTurn = 1;
  const u64 address = platform_.scratch(kScratchChannels);
  const Buffer rows = session_.memory.at(address, channel_count_ * sizeof(ChannelRow));
  channels_ = {&rows.at<ChannelRow>(), channel_count_};
  for (const ChannelRow& channel : channels_) {
    if (channel.direction != kHostAsks) continue;
    const Buffer entries = session_.memory.at(channel.entries, channel.entry_count * sizeof(ChannelEntry));
    for (u64 i = 0; i < channel.entry_count; ++i)
      entries.at<ChannelEntry>(i * sizeof(ChannelEntry)).address = kHostsTurn;
  }
  stage_ = gave_go;
  say(kScratchGo, kHandshake);
}

void NeuralHost::say(ScratchRegister index, u32 value) {
  platform_.set_scratch(index, value);
  session_.mailbox.note(true, kScratchEndpoint + index, value);
}

}  // namespace host
