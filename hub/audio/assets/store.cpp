#include "hub/audio/assets/store.h"

#include <algorithm>

#include "common/reader.h"
#include "hub/audio/failure.h"
#include "hub/framework/log.h"

namespace {
// Logs a failed check of an asset.
IoStatus log_failed_asset_check(const char* kind, const char* condition) {
  constexpr u32 kLogAssertion = 3;
  HMX_log(kLogAssertion, "AssertMacros: (%s) %s", kind, condition);
  return IoStatus::bad_argument;
}
IoStatus reject_waveform(Bytes asset, const char* condition) {
  const IoStatus status = log_failed_asset_check("VelkoBEVAudioPCMResource", condition);
  HMX_log(kLogAudioError,
          "VelkoBEVAudioPCMResource::%s(inResourceDataSize=%lu, inResourceData=%p) failed [errorCode: 0x%x]",
          "updateWithResource", asset.size(), static_cast<const void*>(asset.data()),
          static_cast<u32>(status));
  return status;
}
IoStatus reject_firmware_data(const char* condition) {
  return log_failed_asset_check("FWdtResource", condition);
}

IoStatus read_descriptor(Bytes asset, AudioResource& out) {
  Reader reader(asset);
  out = {.descriptor = reader.read<AssetDescriptor>()};
  return log_node_failure(FailureKind::pointer, "resourceDescriptor",
                          reader.failed() ? IoStatus::bad_argument : IoStatus::ok);
}
constexpr const char* kDescriptorErrorText = "result == 0 ";
}  // namespace

IoStatus unpack_asset(Bytes packet, Bytes& asset) {
  if (packet.empty()) return log_node_failure(FailureKind::pointer, "inPropertyData", IoStatus::bad_argument);
  Reader reader(packet);
  const auto header = reader.read<AssetHeader>();
  asset = reader.read_bytes(header.size);
  if (reader.failed()) return HMX_failure(IoStatus::bad_argument);
  return log_node_failure(FailureKind::condition, "!(true)",
                          asset_checksum(asset) == header.checksum ? IoStatus::ok : IoStatus::bad_argument);
}

IoStatus read_waveform(Bytes asset, AudioResource& out) {
  if (read_descriptor(asset, out) != IoStatus::ok) return reject_waveform(asset, kDescriptorErrorText);
  if (out.descriptor.version != WaveformHeader::kVersion) return IoStatus::ok;
  Reader reader(asset);
  const auto header = reader.read<WaveformHeader>();
  if (reader.failed())
    return reject_waveform(
        asset, "sizeof(VelkoBEVAudioResource_t<VelkoBEVAudioPCMResourceV2_t>) <= inResourceDataSize");
  out = {.descriptor = header.descriptor,
         .rate = header.rate,
         .sample_bits = header.sample_bits,
         .repeats = header.repeats,
         .silence_before = header.silence_before,
         .silence_between = header.silence_between,
         .data = reader.read_bytes(header.size)};
  return reader.failed() ? reject_waveform(asset, kDescriptorErrorText) : IoStatus::ok;
}

IoStatus read_firmware_data(Bytes asset, AudioResource& out) {
  if (read_descriptor(asset, out) != IoStatus::ok) return reject_firmware_data(kDescriptorErrorText);
  Reader reader(asset);
  const auto header = reader.read<FirmwareDataHeader>();
  if (reader.failed()) return reject_firmware_data("inResourceDataSize >= sizeof(FWdtResource)");
  out.data = reader.read_bytes(header.size);
  if (reader.failed())
    return reject_firmware_data("inResourceDataSize >= sizeof(FWdtResource) + resourceBufferSize");
  return out.data.empty() ? reject_firmware_data("bufferInWord != nullptr") : IoStatus::ok;
}

IoStatus AssetStore::load(Bytes asset) {
  AudioResource loaded;
  if (const IoStatus status = format_(asset, loaded); status != IoStatus::ok)
    return log_node_failure(FailureKind::call, "resource.updateWithResource(inDataSize, inData)", status);
  if (loaded.descriptor.id >= slots_.size())
    return log_node_failure(FailureKind::condition, "!(resourceIndex >= AssetCount)", IoStatus::bad_argument);
  Slot& slot = slots_[loaded.descriptor.id];
  if (slot.locks)
    return log_node_failure(FailureKind::condition, "!(targetAsset->isWriteAccessLocked())",
                            IoStatus::locked);
  if (!loaded.data.data()) {
    slot.descriptor = loaded.descriptor;
    return IoStatus::ok;
  }
  if (const IoStatus status = reserve_memory(slot, static_cast<u32>(loaded.data.size()));
      status != IoStatus::ok)
    return log_node_failure(FailureKind::pointer, "newMemoryDescription.mMemoryAddress", status);
  std::ranges::copy(loaded.data, slot.memory.begin());
  loaded.data = slot.memory.first(loaded.data.size());
  static_cast<AudioResource&>(slot) = loaded;
  return IoStatus::ok;
}

// Provides space for an asset of this size. If this needs a larger block, the old content is lost; if there is no such
// block, the old content is kept.
IoStatus AssetStore::reserve_memory(Slot& slot, u32 size) {
  if (slot.memory.size() >= size) return IoStatus::ok;
  std::span<std::byte> larger = memory.allocate(size);
  if (larger.empty())
    larger = memory.enlarge(slot.memory, size);
  else
    ignore(memory.release(slot.memory));
  if (larger.empty()) return IoStatus::no_memory;
  slot.memory = larger;
  slot.data = {};
  return IoStatus::ok;
}

IoStatus AssetStore::lockWriteAccess(u32 id, bool lock) {
  if (id >= slots_.size()) return HMX_failure(IoStatus::bad_argument);
  u32& locks = slots_[id].locks;
  if (!lock && !locks)
    return log_node_failure(FailureKind::condition, "!(mLockRefCount < 0)", IoStatus::no_mapping);
  locks += lock ? 1 : -1;
  return IoStatus::ok;
}
