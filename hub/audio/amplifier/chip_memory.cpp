#include "hub/audio/amplifier/chip_memory.h"

#include <algorithm>

#include "common/fields.h"
#include "common/reader.h"
#include "hub/audio/failure.h"

namespace amplifier {
namespace {
// Header of a register sequence.
struct SequenceHeader {
  u16 version, words;
  u8 unused[36];
};
static_assert(sizeof(SequenceHeader) == 40);

// First word of a waveform's segment.
union SegmentStart {
  u32 word = 0;
  Bit32<0> is_last;
  Bit32<1> is_silent;
  Field32<4, 13> plays;
  Field32<16, 30> frames_minus_1;
};
union SegmentSource {
  u32 word = 0;
  Field32<8, 12> sample_bits_minus_1;
  Field32<16, 30> address;
};
constexpr u32 kSegmentSize = 8;

IoStatus write_header(u32 address, const SegmentStart& start, const SegmentSource& source) {
  if (const IoStatus status = write(address, start.word); status != IoStatus::ok)
    return log_node_failure(FailureKind::call, "_write32Reg(inHeaderAddr, headerLowVal)", status);
  return log_node_failure(FailureKind::call,
                          "_write32Reg(inHeaderAddr + kRegisterAddressOffset, headerHighVal)",
                          write(address + sizeof(u32), source.word));
}
}  // namespace

IoStatus check_waveform(const AudioResource& waveform) {
  constexpr u32 kRate = 48'000;
  if (waveform.rate != kRate)
    return log_node_failure(FailureKind::condition,
                            "(pcmResource.getSampleRate() == kVelkoBEVAudioSampleRate_48kHz)",
                            IoStatus::unsupported);
  if (!waveform.frame_count() || waveform.data.size() + headers_size(waveform) >= kWaveformRegion.size)
    return log_node_failure(FailureKind::condition,
                            "(pcmResource.getBufferSize() + headerSizeBytes) < "
                            "mAssetConfig->mPCMAssetConfig[i]->mMaxAllowedSizeBytes",
                            IoStatus::bad_argument);
  return IoStatus::ok;
}

IoStatus check_sequence(const AudioResource& sequence) {
  if (Reader(sequence.data).read<SequenceHeader>().version)
    return log_node_failure(FailureKind::condition,
                            "(regseqAsset->mVersion == CS35L92RegSeqVersion::kCS35L92RegSeqVersion0)",
                            IoStatus::unsupported);
  const Bytes words = sequence_words(sequence);
  const bool fits = !words.empty() && words.size() < kRegisterSequenceRegions[sequence.descriptor.id].size;
  return fits ? IoStatus::ok : log_node_failure(IoStatus::bad_argument);
}

Bytes sequence_words(const AudioResource& sequence) {
  Reader reader(sequence.data);
  const auto header = reader.read<SequenceHeader>();
  return reader.read_bytes(sizeof(u32) * header.words);
}

// Returns the size of a waveform's headers in bytes. If there is no silence between the repetitions, they share one
// header.
u32 headers_size(const AudioResource& waveform) {
  return waveform.silence_between ? 2 * kSegmentSize * waveform.repeats + kSegmentSize : kSegmentSize;
}

IoStatus write_headers(const AudioResource& waveform) {
  SegmentStart sound, silence;
  SegmentSource samples;
  sound.plays = waveform.silence_between ? 1 : waveform.repeats + 1;
  sound.frames_minus_1 = waveform.frame_count() - 1;
  samples.sample_bits_minus_1 = waveform.sample_bits - 1;
  samples.address = kWaveformRegion.address + headers_size(waveform);
  silence.is_silent = silence.plays = 1;
  silence.frames_minus_1 = waveform.silence_between - 1;
  u32 address = kWaveformRegion.address;
  for (u32 repeats = waveform.silence_between ? waveform.repeats : 0; repeats; --repeats) {
    IoStatus status = write_header(address, sound, samples);
    if (status == IoStatus::ok) status = write_header(address + kSegmentSize, silence, {});
    if (status != IoStatus::ok) return status;
    address += 2 * kSegmentSize;
  }
  sound.is_last = 1;
  return write_header(address, sound, samples);
}
}  // namespace amplifier
