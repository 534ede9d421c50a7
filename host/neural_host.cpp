#include "host/neural_host.h"

#include <algorithm>

#include "host/describe.h"
#include "host/text.h"

namespace host {

NeuralHost::NeuralHost(soc::Core& core, soc::NeuralPlatform& platform, SharedMemory& memory)
    : core_(core), platform_(platform), memory_(memory) {
  platform_.on_scratch = [this](u32 index, u32 value) { hear(index, value); };
}

void NeuralHost::hear(u32 index, u32 value) {
  note(false, index, value);
  if (index == kScratchStep && value == kHandshake) core_.after(Mailbox::kLatency, [this] { answer(); });
  if (index == kScratchGo && value == 0 && stage_ == gave_go) stage_ = running;
}

void NeuralHost::answer() {
  if (stage_ == gave_record) return take_channels();
  give_record();
}

void NeuralHost::give_record() {
  channel_count_ = platform_.scratch(kScratchChannels);
  const Buffer record = memory_.allocate(offsetof(BootRecord, arguments) + 4 * arguments.size());
  auto& content = record.at<BootRecord>();
  content.channel_table = memory_.allocate(platform_.scratch(kScratchTableSize)).address;
  if (extra_heap_size) content.extra_heap = memory_.allocate(extra_heap_size).address;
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
  const Buffer rows = memory_.at(address, channel_count_ * sizeof(ChannelRow));
  channels_ = {&rows.at<ChannelRow>(), channel_count_};
  for (const ChannelRow& channel : channels_) {
    if (channel.direction != kHostAsks) continue;
    const Buffer entries = memory_.at(channel.entries, channel.entry_count * sizeof(ChannelEntry));
    for (u64 i = 0; i < channel.entry_count; ++i)
      entries.at<ChannelEntry>(i * sizeof(ChannelEntry)).address = kHostsTurn;
  }
  stage_ = gave_go;
  say(kScratchGo, kHandshake);
}

void NeuralHost::say(ScratchRegister index, u32 value) {
  platform_.set_scratch(index, value);
  note(true, index, value);
}

void NeuralHost::note(bool from_host, u32 index, u32 value) {
  transcript.push_back({core_.now(), from_host, index, value});
  if (on_traffic) on_traffic(transcript.back());
}

namespace {
std::string meaning(const Traffic& traffic) {
  const auto value = static_cast<u32>(traffic.word);
  constexpr u32 kLargestCount = 4096;
  switch (traffic.endpoint) {
    case kScratchChannels:
      if (traffic.from_host) return print("boot record at %#x", value);
      return value < kLargestCount ? print("%u channels", value) : print("channel table at %#x", value);
    case kScratchTableSize: return print("in a table of %u bytes", value);
    case kScratchRowSize: return print("with rows of %u bytes", value);
    case kScratchHeapSize:
      if (traffic.from_host) return "go";
      return value ? print("wants at least %u KB of memory", value >> 10) : "goes on";
    case kScratchStep: return traffic.from_host ? "agreed" : "your turn";
    default: return print("%#x", value);
  }
}
}  // namespace

std::string describe_scratch_word(const Traffic& traffic) {
  return to_text(traffic, "scratch " + std::to_string(traffic.endpoint), meaning(traffic));
}

}  // namespace host
