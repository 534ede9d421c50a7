#include "hub/audio/assets/store.h"

#include <algorithm>

#include "common/reader.h"
#include "hub/framework/log.h"

IoStatus unpack_asset(Bytes packet, Bytes& asset) {
  Reader reader(packet);
  const auto header = reader.read<AssetPacket>();
  asset = reader.take(header.size);
  return reader.failed() || asset_checksum(asset) != header.checksum ? HMX_failure(IoStatus::bad_argument)
                                                                     : IoStatus::ok;
}

IoStatus read_waveform(Bytes asset, AudioResource& out) {
  Reader reader(asset), header_reader(asset);
  out = {.descriptor = reader.read<AssetDescriptor>()};
  if (reader.failed()) return IoStatus::bad_argument;
  if (out.descriptor.version != WaveformHeader::kVersion) return IoStatus::ok;
  const auto header = header_reader.read<WaveformHeader>();
  out = {.descriptor = header.descriptor,
         .rate = header.rate,
         .sample_bits = header.sample_bits,
         .repeats = header.repeats,
         .silence_before = header.silence_before,
         .silence_between = header.silence_between,
         .data = header_reader.take(header.size)};
  return header_reader.failed() ? IoStatus::bad_argument : IoStatus::ok;
}

IoStatus read_firmware_data(Bytes asset, AudioResource& out) {
  Reader reader(asset);
  const auto header = reader.read<FirmwareDataHeader>();
  out = {.descriptor = header.descriptor, .data = reader.take(header.size)};
  return reader.failed() || out.data.empty() ? IoStatus::bad_argument : IoStatus::ok;
}

IoStatus AssetStore::load(Bytes asset) {
  AudioResource loaded;
  if (const IoStatus status = format_(asset, loaded); status != IoStatus::ok) return HMX_failure(status);
  if (loaded.descriptor.id >= slots_.size()) return HMX_failure(IoStatus::bad_argument);
  Slot& slot = slots_[loaded.descriptor.id];
  if (slot.locks) return HMX_failure(IoStatus::locked);
  if (!loaded.data.data()) return slot.descriptor = loaded.descriptor, IoStatus::ok;
  if (const IoStatus status = make_room(slot, static_cast<u32>(loaded.data.size())); status != IoStatus::ok)
    return HMX_failure(status);
  std::ranges::copy(loaded.data, slot.memory.begin());
  loaded.data = slot.memory.first(loaded.data.size());
  static_cast<AudioResource&>(slot) = loaded;
  return IoStatus::ok;
}

// What was there stays until there is a better place.
IoStatus AssetStore::make_room(Slot& slot, u32 size) {
  if (slot.memory.size() >= size) return IoStatus::ok;
  const std::span<std::byte> larger = memory.allocate(size);
  if (larger.empty()) return IoStatus::no_memory;
  if (!slot.memory.empty()) ignore(memory.release(slot.memory));
  slot.memory = larger;
  slot.data = {};
  return IoStatus::ok;
}

IoStatus AssetStore::lockWriteAccess(u32 id, bool lock) {
  if (id >= slots_.size()) return HMX_failure(IoStatus::bad_argument);
  u32& locks = slots_[id].locks;
  if (!lock && !locks) return HMX_failure(IoStatus::no_mapping);
  locks += lock ? 1 : -1;
  return IoStatus::ok;
}
