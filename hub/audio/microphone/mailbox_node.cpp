// 'mbx0': sends the samples to the host, as long as the host's own chain runs: others may run the microphone, too. What
// was heard before comes first.
#include "common/bytes.h"
#include "hub/audio/checksum.h"
#include "hub/audio/graph/node.h"
#include "hub/audio/protocol.h"
#include "hub/audio/service.h"
#include "hub/framework/logging/cyclic_bytes.h"

namespace {
constexpr u32 kHostChain = client_number(AudioPlace::lpai);
std::byte history_storage[32'000];

class MailboxNode final : public AudioNode {
 public:
  u32 outputBytesAvailable() override { return kMostBytes; }

  IoStatus writeOutputFrames(const AudioFrames& frames) override {
    const u32 size = static_cast<u32>(frames.samples.size());
    if (size > kMostBytes) return IoStatus::no_memory;
    ++passes_;
    ++sequence_;
    written_ += size;
    if (wish_of(kHostChain) == AudioState::running) {
      if (std::exchange(owes_history_, false)) send_history(false);
      publish(frames);
    }
    keep(frames);
    return IoStatus::ok;
  }

  // Who has just woken gets everything that he has missed.
  void hostPowerChanged(bool is_awake) override {
    if (is_awake && state() == AudioState::running) send_history(true);
  }

 private:
  static const NodeProperties kProperties;
  const NodeProperties& properties() const override { return kProperties; }

  static constexpr u32 kMostBytes = 1664, kSource = 'in0 ';
  u32 most_bytes() const { return kMostBytes; }
  u32 source() const { return kSource; }

  struct [[gnu::packed]] Report {
    AudioStreamPosition stream;
    AudioPacket packet;
    std::array<std::byte, kMostBytes> samples;
  };

  IoStatus performStateChange(AudioState from, AudioState) override {
    if (from == AudioState::running) kept_ = next_ = 0;
    return IoStatus::ok;
  }
  IoStatus settle() override {
    const bool listens = wish_of(kHostChain) == AudioState::running;
    if (std::exchange(host_listens_, listens) != listens) owes_history_ = listens;
    return AudioNode::settle();
  }

  void publish(const AudioFrames& frames) {
    const u32 size = static_cast<u32>(frames.samples.size()), length = sizeof(AudioPacket) + size;
    report_.stream = {frames.time, frames.position, static_cast<u32>(sizeof(AudioStreamPosition)) + length};
    report_.packet = {.source = kSource,
                      .kind = AudioPacketKind::samples,
                      .sequence = sequence_,
                      .time = frames.time,
                      .checksum = word_checksum(frames.samples),
                      .length = length};
    std::ranges::copy(frames.samples, report_.samples.begin());
    publish_audio(frames.time, bytes_of(report_).first(report_.stream.length));
  }

  void keep(const AudioFrames& frames) {
    const u32 size = static_cast<u32>(frames.samples.size());
    history_.write(next_, frames.samples);
    next_ = history_.after(next_, size);
    kept_ = std::min(kept_ + size, history_.capacity);
    last_ = {frames.time, frames.position, 0};
  }
  void send_history(bool is_plain) {
    if (!kept_) return;
    const u32 start = history_.after(next_, history_.capacity - kept_);
    const u32 first = std::min(kept_, history_.capacity - start);
    send_audio_history(last_, is_plain, {history_.data + start, first}, {history_.data, kept_ - first});
  }

  u32 sequence_ = 0;
  bool host_listens_ = false, owes_history_ = false;
  CyclicBytes history_{history_storage, sizeof history_storage};
  u32 next_ = 0, kept_ = 0;     // where the next bytes go; how many there are
  AudioStreamPosition last_{};  // of what was heard last
  Report report_{};
};

constinit const NodeProperties MailboxNode::kProperties{
    .inherited = &AudioNode::kProperties,
    .own = {readable<&MailboxNode::most_bytes>(200), readable<&MailboxNode::source>(201)},
};

constinit MailboxNode mailbox;
}  // namespace

AUDIO_NODE(mbx0, mailbox);
