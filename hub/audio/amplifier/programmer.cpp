#include "hub/audio/amplifier/programmer.h"

#include <algorithm>
#include <utility>

#include "hub/audio/amplifier/chip_memory.h"
#include "hub/audio/assets/resource_nodes.h"
#include "hub/audio/failure.h"
#include "hub/framework/log.h"

using namespace amplifier;

void AmplifierProgrammer::init(RunLoop& run_loop) {
  step_.init<&AmplifierProgrammer::step>(this);
  run_loop.addEventSource(step_);
}

void AmplifierProgrammer::start() {
  if (std::exchange(is_ready_, true)) return reprogram_all();
  start_next();
}

void AmplifierProgrammer::start_next() {
  if (requests_.is_empty() || std::exchange(is_running_, true)) return;
  state = kPreparing;
  step_.signal_after(0);
}

void AmplifierProgrammer::stop() {
  is_ready_ = false;
  step_.stop();
  if (is_running_) finish(true);
}

void AmplifierProgrammer::reprogram_all() {
  for (const bool is_sequence : {false, true}) {
    const AssetStore& asset_store = (is_sequence ? amplifier_sequences : amplifier_waveforms).store;
    for (u32 id = 0; const AudioResource* const asset = asset_store.resourceForId(id); ++id)
      if (!asset->data.empty()) ignore(request_async_programming({is_sequence, id}));
  }
}

IoStatus AmplifierProgrammer::prepare_waveform(Bytes asset) {
  AudioResource waveform;
  IoStatus status = read_waveform(asset, waveform);
  if (status == IoStatus::ok) status = check_waveform(waveform);
  return status == IoStatus::ok ? request_async_programming({false, waveform.descriptor.id}) : status;
}

IoStatus AmplifierProgrammer::prepare_sequence(Bytes asset) {
  AudioResource sequence;
  IoStatus status = read_firmware_data(asset, sequence);
  if (sequence.descriptor.id >= std::size(kRegisterSequenceRegions)) return status;
  if (status == IoStatus::ok) status = check_sequence(sequence);
  return status == IoStatus::ok ? request_async_programming({true, sequence.descriptor.id}) : status;
}

IoStatus AmplifierProgrammer::request_async_programming(const Request& request) {
  if (!requests_.add(request))
    return log_node_failure(FailureKind::call, "_requestAsyncProgramming(&req)", IoStatus::no_resources);
  if (is_ready_) start_next();
  return IoStatus::ok;
}

AssetStore& AmplifierProgrammer::asset_store() const {
  return (current_.is_sequence ? amplifier_sequences : amplifier_waveforms).store;
}

void AmplifierProgrammer::step() {
  pause_ = 1;
  const IoStatus status = state == kPreparing ? prepare()
                          : state == kWriting ? write_next_words()
                                              : configure_trigger();
  if (status == IoStatus::ok && state != kDone) return step_.signal_after(pause_);
  if (status != IoStatus::ok)
    HMX_log(kLogAudioError, "%s::%s Asset Programming failed(State=%d Index:%#x) ret:%#x", kName,
            "_handleAssetProgrammingTimeout", state, asset_index, static_cast<u32>(status));
  finish(status != IoStatus::ok);
}

IoStatus AmplifierProgrammer::unlock() {
  if (!std::exchange(holds_asset_, false)) return IoStatus::ok;
  return log_node_failure(FailureKind::call, "_lockResource(req, false)",
                          asset_store().lockWriteAccess(current_.number, false));
}

// Ends the programming. After a failure, continues with the next requested asset.
void AmplifierProgrammer::finish(bool has_failed) {
  ignore(unlock());
  ignore(power_.enable_programming(false));
  is_running_ = false;
  if (has_failed && is_ready_) start_next();
}

// Prepares the next asset to be written. Checks the asset again, because the host may have replaced it since the
// request.
IoStatus AmplifierProgrammer::prepare() {
  current_ = requests_.pop_oldest();
  asset_index = u32{current_.is_sequence} << 16 | current_.number;
  IoStatus status = power_.enable_programming(true);
  if (status != IoStatus::ok) return status;
  const AudioResource& resource = *asset_store().resourceForId(current_.number);
  status = current_.is_sequence ? check_sequence(resource) : check_waveform(resource);
  if (status == IoStatus::ok) status = asset_store().lockWriteAccess(current_.number, true);
  if (status != IoStatus::ok) return status;
  holds_asset_ = true;
  written_ = failures_ = 0;
  if (current_.is_sequence) {
    address_ = kRegisterSequenceRegions[current_.number].address;
    data_ = sequence_words(resource);
  } else {
    if (resource.silence_before)
      HMX_log(kLogDebug, "%s Asset PreSilenceFrames(%zu) will be ignored", kName,
              size_t{resource.silence_before});
    address_ = kWaveformRegion.address + headers_size(resource);
    data_ = resource.data;
    status = log_node_failure(FailureKind::call, "_createWaveformHeader(assetConfigPtr, pcmResource)",
                              write_headers(resource));
  }
  if (status == IoStatus::ok) state = kWriting;
  return status;
}

// Returns a word of the data that is being written to the chip: a waveform or a register sequence. The last word may be
// padded with zeros.
u32 AmplifierProgrammer::word_at(u32 word_index) const {
  u32 word = 0;
  const Bytes rest = data_.subspan(sizeof word * word_index);
  std::memcpy(&word, rest.data(), std::min(rest.size(), sizeof word));
  return word;
}

IoStatus AmplifierProgrammer::write_next_words() {
  constexpr u32 kMaxWords = 20, kMaxFailures = 6;
  constexpr u64 kPause = 150;  // in microseconds
  const u32 all = static_cast<u32>((data_.size() + sizeof(u32) - 1) / sizeof(u32));
  const u32 count = std::min(kMaxWords, all - written_);
  const IoStatus status = log_node_failure(FailureKind::call, "ret", write_words(written_, count));
  pause_ = kPause;
  if (status != IoStatus::ok) return ++failures_ == kMaxFailures ? status : IoStatus::ok;
  failures_ = 0;
  written_ += count;
  if (written_ < all) return IoStatus::ok;
  pause_ = 1;
  if (current_.is_sequence)
    state = kConfiguringTrigger;
  else
    finish_asset();
  return unlock();
}

// Writes the words and reads them back. The chip may set additional bits.
IoStatus AmplifierProgrammer::write_words(u32 first, u32 count) {
  const auto address_of = [this](u32 word_index) {
    return address_ + static_cast<u32>(sizeof(u32)) * word_index;
  };
  for (u32 word_index = first; word_index < first + count; ++word_index)
    if (const IoStatus status = write(address_of(word_index), word_at(word_index)); status != IoStatus::ok)
      return status;
  for (u32 word_index = first; word_index < first + count; ++word_index) {
    u32 kept;
    if (const IoStatus status = read(address_of(word_index), kept); status != IoStatus::ok) return status;
    if (const u32 word = word_at(word_index); word & ~kept) {
      HMX_log(kLogAudioError, "%s::%s(regAddr=0x%x, wrote=0x%x, read=0x%x, index=%d)", kName, __func__,
              address_of(word_index), word, kept, word_index);
      return IoStatus::io_error;
    }
  }
  return IoStatus::ok;
}

IoStatus AmplifierProgrammer::configure_trigger() {
  constexpr u32 kEnable = 1 << 19, kPlace = 0x1FFF, kOptions = 0x3FF7'0000;
  const RegisterSequenceRegion& sequence = kRegisterSequenceRegions[current_.number];
  const u32 word_index = (sequence.address - kMemory) / sizeof(u32) & kPlace;
  IoStatus status = IoStatus::ok;
  if (sequence.trigger) {
    status = change(sequence.trigger, kEnable, 0);
    if (status == IoStatus::ok)
      status = change(sequence.trigger, kOptions | kPlace, word_index | sequence.options);
    if (status == IoStatus::ok) status = change(sequence.trigger, kEnable, kEnable);
  } else {
    status = change(kPowerUpSequence, kPlace, word_index);
    power_.has_sequence |= status == IoStatus::ok;
    if (status == IoStatus::ok) status = power_.restart_common_circuits();
  }
  if (status == IoStatus::ok) finish_asset();
  return status;
}

void AmplifierProgrammer::finish_asset() { state = requests_.is_empty() ? kDone : kPreparing; }
