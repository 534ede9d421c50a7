#include "host/hub/audio.h"

#include <cstring>

#include "common/reader.h"
#include "hub/audio/checksum.h"

namespace host {

namespace {
std::vector<s16> to_samples(std::span<const std::byte> bytes) {
  std::vector<s16> samples(bytes.size() / sizeof(s16));
  std::memcpy(samples.data(), bytes.data(), samples.size() * sizeof(s16));
  return samples;
}
}  // namespace

HubAudio::HubAudio(HubDriver& driver) : service_(driver.service("bev-audio")) {
  service_.on_report = [this](const HubReport& report) { handle_report(report); };
}

// Besides normal packets, there are two special reports. A history report that consists only of a packet header
// announces that a node has started to record without a request of the host. A report without a packet header contains
// samples that were recorded while the host slept.
void HubAudio::handle_report(const HubReport& report) {
  if (report.type != kAudioReportType && report.type != kAudioHistoryReportType) return;
  Reader reader(report.data);
  if (report.type == kAudioHistoryReportType && report.data.size() == sizeof(AudioPacket))
    return wakes.push_back(reader.read<AudioPacket>());
  const auto stream = reader.read<AudioStreamPosition>();
  const std::span<const std::byte> rest = reader.read_bytes(reader.remaining());
  auto packet = Reader(rest).read<AudioPacket>();
  const bool has_packet = rest.size() >= sizeof packet &&
                          (report.type == kAudioHistoryReportType ||
                           (packet.kind == AudioPacketKind::samples && packet.length == rest.size()));
  if (!has_packet) packet = {.kind = AudioPacketKind::history};
  const std::span<const std::byte> samples = has_packet ? rest.subspan(sizeof packet) : rest;
  if (packet.kind == AudioPacketKind::samples && packet.checksum != word_checksum(samples))
    throw std::runtime_error("the checksum of a sound is wrong");
  RecordedSound sound{stream, packet, to_samples(samples)};
  if (on_sound)
    on_sound(sound);
  else if (packet.kind == AudioPacketKind::history)
    history = std::move(sound.samples);
  else
    sounds.push_back(std::move(sound));
}

IoStatus HubAudio::power(u32 chain, u32 state) {
  const ClientPowerRequest request{.chain = chain, .sequence = ++sequence_, .state = state, .parameter = 3};
  return service_.command(kPowerRequest, bytes_of(request)).status;
}

HubMessageData node_command(NodeCommand command, std::span<const u32> words,
                            std::span<const std::byte> data) {
  const AudioPacket header{
      .kind = AudioPacketKind(kFirstNodeCommand + u32(command)),
      .length = static_cast<u32>(sizeof(AudioPacket) + words.size_bytes() + data.size())};
  return join(bytes_of(header), std::as_bytes(words), data);
}

HubAnswer HubAudio::command(NodeCommand command, std::span<const u32> words, std::span<const std::byte> data,
                            u32 max_answer_size) {
  const HubMessageData message = node_command(command, words, data);
  return max_answer_size ? service_.command(kNodeCommand, message, max_answer_size)
                         : service_.command(kNodeCommand, message);
}

HubAnswer HubAudio::property(u32 node, u32 id, u32 max_answer_size) {
  const u32 words[] = {node, id, 0};
  HubAnswer answer = command(NodeCommand::get_property, words, {}, max_answer_size);
  if (answer.status == IoStatus::ok)
    answer.data.erase(answer.data.begin(), answer.data.begin() + sizeof(u32));
  return answer;
}

IoStatus HubAudio::set(u32 node, u32 id, std::span<const std::byte> value) {
  // Larger values would take too much of the ring that all packets share. If `max_answer_size` is set, command() uses
  // separate buffers instead.
  constexpr std::size_t kMaxInPacket = 4096;
  const u32 words[] = {node, id, static_cast<u32>(value.size())};
  const u32 max_answer_size = value.size() > kMaxInPacket ? sizeof(u32) : 0;
  return command(NodeCommand::set_property, words, value, max_answer_size).status;
}

}  // namespace host
