#include "hub/audio/amplifier/programmer.h"

#include <algorithm>
#include <utility>

#include "common/fields.h"
#include "hub/audio/amplifier/registers.h"
#include "hub/audio/assets/resource_nodes.h"
#include "hub/audio/failure.h"
#include "hub/framework/log.h"

using namespace amplifier;

namespace {
struct Place {
  u32 address, size;  // bytes
};
constexpr Place kWaveformPlace{kMemory + 0x1000, 6144};

struct SequencePlace : Place {
  u32 trigger = 0;  // a register; 0: the sequence runs whenever the chip's top is switched on
  u32 options = 0;
  u32 pin = 0;
};
constexpr SequencePlace kSequencePlaces[] = {
    {{kMemory + 0x500, 1024}},
    {{kMemory + 0xC0, 1024}, 0xC018, 1 << 20 | 0x40 << 22, 1},
};
constexpr u32 kTriggerPins[] = {kSequencePlaces[1].pin};

// In front of a sequence's words.
struct SequenceHeader {
  u16 version, words;
  u8 unused[36];
};
static_assert(sizeof(SequenceHeader) == 40);

// Of a segment of a waveform in the chip's memory.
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

u32 headers_size(const AudioResource& waveform) {
  return waveform.silence_between ? 2 * kSegmentSize * waveform.repeats + kSegmentSize : kSegmentSize;
}

Bytes sequence_words(const AudioResource& sequence) {
  Reader reader(sequence.data);
  const auto header = reader.read<SequenceHeader>();
  return reader.take(sizeof(u32) * header.words);
}
}  // namespace

std::span<const u32> amplifier_trigger_pins() { return kTriggerPins; }

void AmplifierProgrammer::init(RunLoop& run_loop) {
  step_.init<&AmplifierProgrammer::step>(this);
  run_loop.addEventSource(step_);
}

void AmplifierProgrammer::start() {
  is_ready_ = true;
  if (requests_.is_empty() || std::exchange(is_running_, true)) return;
  state = kStart;
  step_.after(0);
}

void AmplifierProgrammer::stop() {
  is_ready_ = false;
  step_.stop();
  if (is_running_) finish(true);
}

IoStatus AmplifierProgrammer::take_waveform(Bytes asset) {
  constexpr u32 kRate = 48'000;
  AudioResource waveform;
  if (const IoStatus status = read_waveform(asset, waveform); status != IoStatus::ok) return status;
  if (waveform.rate != kRate || !waveform.sample_bits)
    return node_failure(Failed::condition, "(pcmResource.getSampleRate() == kVelkoBEVAudioSampleRate_48kHz)",
                        IoStatus::unsupported);
  if (!waveform.frames() || waveform.data.size() + headers_size(waveform) >= kWaveformPlace.size)
    return node_failure(Failed::condition,
                        "(pcmResource.getBufferSize() + headerSizeBytes) < "
                        "mAssetConfig->mPCMAssetConfig[i]->mMaxAllowedSizeBytes",
                        IoStatus::bad_argument);
  return request({false, waveform.descriptor.id});
}

IoStatus AmplifierProgrammer::take_sequence(Bytes asset) {
  AudioResource sequence;
  if (const IoStatus status = read_firmware_data(asset, sequence); status != IoStatus::ok) return status;
  if (sequence.descriptor.id >= std::size(kSequencePlaces)) return IoStatus::ok;
  if (Reader(sequence.data).read<SequenceHeader>().version)
    return node_failure(Failed::condition,
                        "(regseqAsset->mVersion == CS35L92RegSeqVersion::kCS35L92RegSeqVersion0)",
                        IoStatus::unsupported);
  const Bytes words = sequence_words(sequence);
  if (words.empty() || words.size() >= kSequencePlaces[sequence.descriptor.id].size)
    return HMX_failure(IoStatus::bad_argument);
  return request({true, sequence.descriptor.id});
}

IoStatus AmplifierProgrammer::request(const Request& request) {
  if (!requests_.push(request, false))
    return node_failure(Failed::call, "_requestAsyncProgramming(&req)", IoStatus::no_resources);
  if (is_ready_) start();
  return IoStatus::ok;
}

AssetStore& AmplifierProgrammer::store() const {
  return (current_.is_sequence ? amplifier_sequences : amplifier_waveforms).store;
}

void AmplifierProgrammer::step() {
  pause_ = 1;
  const IoStatus status = state == kStart     ? prepare()
                          : state == kWriting ? write_some()
                                              : configure_trigger();
  if (status == IoStatus::ok && state != kDone) return step_.after(pause_);
  if (status != IoStatus::ok)
    HMX_log(kLogError, "%s::%s Asset Programming failed(State=%d Index:%#x) ret:%#x", "CS35L92",
            "_handleAssetProgrammingTimeout", state, index, static_cast<u32>(status));
  finish(status != IoStatus::ok);
}

// After a failure the next request begins anew.
void AmplifierProgrammer::finish(bool has_failed) {
  if (std::exchange(holds_asset_, false))
    ignore(node_failure(Failed::call, "_lockResource(req, false)",
                        store().lockWriteAccess(current_.number, false)));
  if (std::exchange(holds_top_, false))
    ignore(node_failure(Failed::call, "_configureAmpTop(false)", power_.configureAmpTop(false)));
  is_running_ = false;
  if (has_failed && is_ready_ && !requests_.is_empty()) start();
}

IoStatus AmplifierProgrammer::prepare() {
  current_ = requests_.take_oldest();
  index = u32{current_.is_sequence} << 16 | current_.number;
  if (!holds_top_)
    if (const IoStatus status = power_.configureAmpTop(true); status != IoStatus::ok) return status;
  holds_top_ = true;
  if (const IoStatus status = store().lockWriteAccess(current_.number, true); status != IoStatus::ok)
    return status;
  holds_asset_ = true;
  const AudioResource& resource = *store().resourceForId(current_.number);
  if (resource.data.empty()) return IoStatus::no_data;  // there was no room for it
  written_ = failures_ = 0;
  state = kWriting;
  if (current_.is_sequence) {
    address_ = kSequencePlaces[current_.number].address;
    data_ = sequence_words(resource);
    return IoStatus::ok;
  }
  if (resource.silence_before)
    HMX_log(kLogDebug, "%s Asset PreSilenceFrames(%u) will be ignored", "CS35L92", resource.silence_before);
  address_ = kWaveformPlace.address + headers_size(resource);
  data_ = resource.data;
  return node_failure(Failed::call, "_createWaveformHeader(assetConfigPtr, pcmResource)",
                      write_headers(resource, kWaveformPlace.address));
}

// Repeats without silence between them need no header of their own.
IoStatus AmplifierProgrammer::write_headers(const AudioResource& waveform, u32 address) {
  SegmentStart sound, silence;
  SegmentSource samples;
  sound.plays = waveform.silence_between ? 1 : waveform.repeats + 1;
  sound.frames_minus_1 = waveform.frames() - 1;
  samples.sample_bits_minus_1 = waveform.sample_bits - 1;
  samples.address = address_;
  silence.is_silent = silence.plays = 1;
  silence.frames_minus_1 = waveform.silence_between - 1;
  const u32 last = waveform.silence_between ? waveform.repeats : 0;
  for (u32 i = 0; i <= last; ++i, address += 2 * kSegmentSize) {
    sound.is_last = i == last;
    const Setting segments[] = {{address, sound.word},
                                {address + 4, samples.word},
                                {address + kSegmentSize, silence.word},
                                {address + kSegmentSize + 4, 0}};
    if (const IoStatus status = write(std::span(segments).first(i == last ? 2 : 4)); status != IoStatus::ok)
      return status;
  }
  return IoStatus::ok;
}

// The last one may be filled up with zeros.
u32 AmplifierProgrammer::word_at(u32 place) const {
  u32 word = 0;
  const Bytes rest = data_.subspan(sizeof word * place);
  std::memcpy(&word, rest.data(), std::min(rest.size(), sizeof word));
  return word;
}

IoStatus AmplifierProgrammer::write_some() {
  constexpr u32 kMostWords = 20, kMostFailures = 6;
  constexpr u64 kPause = 150;  // microseconds
  const u32 all = static_cast<u32>((data_.size() + sizeof(u32) - 1) / sizeof(u32));
  const u32 count = std::min(kMostWords, all - written_);
  const IoStatus status = write_words(written_, count);
  pause_ = kPause;
  if (status != IoStatus::ok) return ++failures_ == kMostFailures ? status : IoStatus::ok;
  failures_ = 0;
  written_ += count;
  if (written_ < all) return IoStatus::ok;
  std::exchange(holds_asset_, false);
  pause_ = 1;
  if (current_.is_sequence)
    state = kTrigger;
  else
    finish_asset();
  return store().lockWriteAccess(current_.number, false);
}

// The chip may set bits of its own.
IoStatus AmplifierProgrammer::write_words(u32 first, u32 count) {
  const auto address_of = [this](u32 place) { return address_ + static_cast<u32>(sizeof(u32)) * place; };
  for (u32 place = first; place < first + count; ++place)
    if (const IoStatus status = write(address_of(place), word_at(place)); status != IoStatus::ok)
      return status;
  for (u32 place = first; place < first + count; ++place) {
    u32 kept;
    if (const IoStatus status = read(address_of(place), kept); status != IoStatus::ok) return status;
    if (const u32 word = word_at(place); word & ~kept) {
      HMX_log(kLogError, "%s::%s(regAddr=0x%x, wrote=0x%x, read=0x%x, index=%d)", "CS35L92", __func__,
              address_of(place), word, kept, place);
      return IoStatus::io_error;
    }
  }
  return IoStatus::ok;
}

IoStatus AmplifierProgrammer::configure_trigger() {
  constexpr u32 kEnable = 1 << 19, kPlace = 0x1FFF, kOptions = 0x3FF7'0000;
  const SequencePlace& sequence = kSequencePlaces[current_.number];
  const u32 place = (sequence.address - kMemory) / sizeof(u32) & kPlace;
  IoStatus status = IoStatus::ok;
  if (sequence.trigger) {
    status = change(sequence.trigger, kEnable, 0);
    if (status == IoStatus::ok)
      status = change(sequence.trigger, kOptions | kPlace, place | sequence.options);
    if (status == IoStatus::ok) status = change(sequence.trigger, kEnable, kEnable);
  } else {
    status = change(kStartSequence, kPlace, place);
    power_.has_sequence |= status == IoStatus::ok;
    if (status == IoStatus::ok) status = power_.restart_top();
  }
  if (status == IoStatus::ok) finish_asset();
  return status;
}

void AmplifierProgrammer::finish_asset() { state = requests_.is_empty() ? kDone : kStart; }
