// Node 'mbx0': sends the microphone's samples to the host while the host's own chain runs; other chains may also run
// the microphone. When the host's chain starts, the node first sends the samples that it has stored until then.
#include <cstring>

#include "hub/audio/checksum.h"
#include "hub/audio/failure.h"
#include "hub/audio/graph/node.h"
#include "hub/audio/host_reports.h"
#include "hub/audio/protocol.h"
#include "hub/framework/log.h"
#include "hub/framework/logging/byte_ring.h"

namespace {
std::byte history_storage[32'000];

class MailboxNode final : public AudioNode {
 public:
  u32 outputFramesAvailable() override { return max_write_size_ / input_format().frame_size(); }

  // Sends the stored samples to a host that has just woken. They contain at most the last second that it has missed.
  void host_power_changed(bool is_awake) override {
    if (is_awake) send_history(sendHostReport);
  }

 private:
  static const NodeProperties kProperties;
  const NodeProperties& properties() const override { return kProperties; }

  static constexpr u32 kMaxSampleBytes = 1664;

  struct [[gnu::packed]] Report {
    AudioStreamPosition stream;
    AudioPacket packet;
    std::array<std::byte, kMaxSampleBytes> samples;
  };

  IoStatus perform_state_change(AudioState from, AudioState to) override {
    if (from == AudioState::running) stored_ = next_ = 0;
    if (to == AudioState::running) failed_ = 0;
    return IoStatus::ok;
  }
  IoStatus reach_requested_state() override {
    const bool listens = state_requested_by(host_client_) == AudioState::running;
    if (std::exchange(host_listens_, listens) != listens) must_send_history_ = listens;
    return AudioNode::reach_requested_state();
  }

  IoStatus write_samples(const AudioFrames& frames) override {
    const u32 size = static_cast<u32>(frames.samples.size());
    ++sequence_;
    if (size > max_write_size_) return report_failure(frames, IoStatus::no_memory);
    written_ += size;
    const u64 position = frames.position * input_format().frame_size();
    if (host_listens_) {
      if (std::exchange(must_send_history_, false)) send_history(sendHostPacketReport);
      publish(frames, position);
    }
    store_history(frames.samples);
    last_ = {frames.time, position, 0};
    return IoStatus::ok;
  }

  void publish(const AudioFrames& frames, u64 position) {
    const u32 length = static_cast<u32>(sizeof(AudioPacket) + frames.samples.size());
    report_.stream = {frames.time, position, static_cast<u32>(sizeof(AudioStreamPosition)) + length};
    report_.packet = {.source = source_,
                      .kind = AudioPacketKind::samples,
                      .sequence = sequence_,
                      .time = frames.time,
                      .checksum = word_checksum(frames.samples),
                      .length = length,
                      .report_length = static_cast<u32>(sizeof(AudioStreamPosition) + frames.samples.size())};
    std::memcpy(report_.samples.data(), frames.samples.data(), frames.samples.size());
    publish_audio_report(frames.time, bytes_of(report_).first(report_.stream.length));
  }

  // Logs the first failure after a start, then at most one every 7 seconds.
  IoStatus report_failure(const AudioFrames& frames, IoStatus status) {
    constexpr u64 kPause = 7'000'000;
    const u64 now = HMX_get_time();
    if (failed_ && now - failed_ < kPause) return status;
    failed_ = now;
    HMX_log(kLogAudioError, "%s::%s(%p %d %lld %lld) {pckt %p} fail, st %#x", "Mbox", "_writeOutputFrames",
            static_cast<const void*>(frames.samples.data()),
            static_cast<int>(frames.samples.size() / input_format().frame_size()),
            static_cast<long long>(frames.time), static_cast<long long>(frames.position),
            static_cast<const void*>(nullptr), static_cast<u32>(status));
    return status;
  }

  void store_history(Bytes samples) {
    const u32 size = static_cast<u32>(samples.size());
    history_.write(next_, samples);
    next_ = history_.advance(next_, size);
    stored_ = std::min(stored_ + size, history_.capacity);
  }
  void send_history(void (*send)(AudioStreamPosition, Bytes, Bytes)) const {
    if (!stored_) return;
    const u32 start = history_.advance(next_, history_.capacity - stored_);
    const u32 first = std::min(stored_, history_.capacity - start);
    send(last_, {history_.data + start, first}, {history_.data, stored_ - first});
  }

  IoStatus set_max_write_size(const u32& size) {
    if (size > kMaxSampleBytes) return IoStatus::bad_argument;
    max_write_size_ = size;
    return IoStatus::ok;
  }
  IoStatus set_host_chain(const u32& chain) {
    const IoStatus status = kClientManagers.findOrdByIdentifier(chain, host_client_);
    if (status != IoStatus::ok) return status;
    host_chain_ = chain;
    return reach_requested_state();
  }

  u32 max_write_size_ = kMaxSampleBytes, source_ = 'in0 ';
  // Identifier of an audio chain (chain.h), and the chain's client number at this node. The host starts this chain to
  // receive samples: they are only sent while the chain requests that this node runs.
  u32 host_chain_ = 'lpai', host_client_ = client_number_of_chain(AudioNodeId::lpai);
  u32 sequence_ = 0;
  u64 failed_ = 0;  // time of the last logged failure
  bool host_listens_ = false, must_send_history_ = false;
  ByteRing history_{history_storage, sizeof history_storage};
  u32 next_ = 0, stored_ = 0;   // position of the next byte; number of stored bytes
  AudioStreamPosition last_{};  // position of the latest samples
  Report report_{};
};

constinit const NodeProperties MailboxNode::kProperties{
    .inherited = &AudioNode::kProperties,
    .own =
        {
            writable_property<&MailboxNode::max_write_size_, &MailboxNode::set_max_write_size>(200),
            writable_property<&MailboxNode::source_>(201),
            writable_property<&MailboxNode::host_chain_, &MailboxNode::set_host_chain>(300),
        },
};

constinit MailboxNode mailbox;
}  // namespace

AUDIO_NODE(mbx0, mailbox);
