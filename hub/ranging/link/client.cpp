#include "hub/ranging/link/client.h"

#include <algorithm>
#include <utility>

#include "hub/buses/board_ports.h"
#include "hub/framework/devices.h"
#include "hub/framework/log.h"

namespace {
constexpr u32 kMaxTransferLength = 256 / sizeof(u32), kMaxStoredFrames = 8, kTimestampWordCount = 2;
constexpr u32 kFrameWordCount = sizeof(RadioFrame) / sizeof(u32);
// Memory that is shared with the sequencer. It occupies whole cache lines.
template <u32 words>
struct alignas(64) SharedBuffer {
  std::span<std::byte> bytes() { return writable_bytes_of(*this); }
  u32 content[words];
};
SharedBuffer<kMaxTransferLength> program;
SharedBuffer<kMaxTransferLength + kTimestampWordCount> results;
SharedBuffer<kFrameWordCount> frame_program;
SharedBuffer<kMaxStoredFrames*(kFrameWordCount + kTimestampWordCount)> frames;

constexpr HMXSequenceItem kFrameSequence[] = {read_bytes(sizeof(RadioFrame))};
constexpr u32 register_address(u16 index) { return u32{index} << 8; }

constexpr u32 kFirmwareChannelIndex = 3, kSerialFrequency = 12'000'000;
Sequencer& sequencer = sequencers[1];

void assert_ok(KSQ_status status, u32 line = __builtin_LINE()) {
  if (KSQ_ST_IS_ERROR(status)) HMX_assert_fail(status, __FILE__, line);
}

void _hmx_frame_done_signal(Sequencer*, u32, void* source) {
  static_cast<RunLoopEventSource*>(source)->signal();
}
}  // namespace

void KessaOSClientHmxScm::init() {
  using Port = HMXRegisterPort;
  HMXRegisterPort& port = ranging_radio_port;
  port.setBuffers(Port::kRegisterAccessChannel, program.bytes(), results.bytes());
  port.setBuffers(Port::kStreamChannel, frame_program.bytes(), frames.bytes());
  port.configure(Port::kRegisterAccessChannel);
}

IoStatus KessaOSClientHmxScm::read(u16 index, std::span<std::byte> registers) {
  return HMX_register_read(ranging_radio_port, register_address(index), registers);
}
IoStatus KessaOSClientHmxScm::write(u16 index, Bytes registers) {
  return HMX_register_write(ranging_radio_port, register_address(index), registers);
}

KSQ_status KessaOSClientHmxScm::sendPacket(const KessaOSPacket& packet) {
  struct {
    RadioAccessHeader header{.access = RadioAccess::packet};
    KessaOSPacket packet;
  } transfer{.packet = packet};
  const HMXSequenceItem sequence[] = {
      write_bytes(bytes_of(transfer).first(sizeof(RadioAccessHeader) + packet.length))};
  return ranging_radio_port.transfer(sequence, {});
}

void KessaOSClientHmxScm::start_receiving(RunLoopEventSource& frame_event) {
  ranging_radio_port.startTriggered(HMXRegisterPort::kStreamChannel, kFrameSequence, kMaxStoredFrames,
                                    frame_event);
}
bool KessaOSClientHmxScm::receive(RadioFrame& frame, u64* time) {
  return ranging_radio_port.fetchResult(kFrameSequence, writable_bytes_of(frame), time);
}
void KessaOSClientHmxScm::rearm_frame_event() { ranging_radio_port.recover(HMXRegisterPort::kStreamChannel); }
void KessaOSClientHmxScm::stop_receiving() {
  ranging_radio_port.disable(HMXRegisterPort::kStreamChannel);
  ranging_radio_port.stop(HMXRegisterPort::kStreamChannel);
}

void KessaOSClientHmxScm::downloadSegment(const RadioSegment& segment, RunLoopEventSource& chunk_done) {
  next_ = segment.address;
  unit_words_ = segment.unit_size / sizeof(u32);
  words_ = u64{segment.units} * unit_words_;
  is_loading_ = true;
  scm_channel_config configuration{};
  scm_trigger_defaults(&configuration.trigger[0]);
  scm_serial_defaults(&configuration.serial);
  configuration.serial.frequency = kSerialFrequency;
  configuration.serial.option_c = 1;  // the radio's select line is inverted
  assert_ok(_ksq_scm_configure_channel(&sequencer, kFirmwareChannelIndex, &configuration));
  assert_ok(_ksq_scm_attach_handler(&sequencer, kFirmwareChannelIndex, KSQ_SCM_DONE, 0,
                                    _hmx_frame_done_signal, &chunk_done));
  if (!programNextChunk()) chunk_done.signal();
}

// Programs the sequencer for the next unit of the firmware. Large units are divided, so that the bus does not time out.
bool KessaOSClientHmxScm::programNextChunk() {
  constexpr u32 kMaxWords = 2048;
  if (!words_) is_loading_ = false;
  if (!is_loading_) return false;
  const u32 rest_of_unit = static_cast<u32>((words_ - 1) % unit_words_) + 1;
  const u32 words = std::min(rest_of_unit, kMaxWords);
  assert_ok(_ksq_scm_enable_channel(&sequencer, kFirmwareChannelIndex, false));
  assert_ok(_ksq_scm_set_sequence(&sequencer, kFirmwareChannelIndex, next_, words, 0));
  assert_ok(_ksq_scm_enable_channel(&sequencer, kFirmwareChannelIndex, true));
  assert_ok(_ksq_scm_arm_interrupt(&sequencer, kFirmwareChannelIndex, KSQ_SCM_DONE));
  assert_ok(_ksq_scm_run(&sequencer, kFirmwareChannelIndex));
  words_ -= words;
  next_ += u64{words} * sizeof(u32);
  return true;
}
void KessaOSClientHmxScm::stop_download() {
  if (!std::exchange(is_loading_, false)) return;
  assert_ok(_ksq_scm_enable_channel(&sequencer, kFirmwareChannelIndex, false));
  assert_ok(_ksq_scm_disarm_interrupts(&sequencer, kFirmwareChannelIndex));
}
