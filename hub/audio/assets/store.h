// Stores assets of one kind by their numbers. A client locks an asset while it uses it, so that it is neither changed
// nor moved.
#pragma once
#include "hub/audio/assets/memory.h"
#include "hub/audio/assets/protocol.h"

using Bytes = std::span<const std::byte>;

struct AudioResource {
  // These two functions and the fields from `rate` to `silence_between` are only for waveforms.
  u32 frame_size() const { return sample_bits / 8; }
  u32 frame_count() const { return frame_size() ? static_cast<u32>(data.size()) / frame_size() : 0; }

  AssetDescriptor descriptor{.type = 'none', .version = 0, .id = 0};
  u16 rate = 0;
  u8 sample_bits = 0, repeats = 0;
  u16 silence_before = 0, silence_between = 0;
  Bytes data{};
};

// These functions check an asset; its data is not copied.
IoStatus read_waveform(Bytes asset, AudioResource& out);
IoStatus read_firmware_data(Bytes asset, AudioResource& out);
// Finds the asset in a packet of the host and verifies its checksum.
IoStatus unpack_asset(Bytes packet, Bytes& asset);

class AssetStore {
 public:
  struct Slot : AudioResource {
    std::span<std::byte> memory{};
    u32 locks = 0;
  };
  using AssetReader = IoStatus(Bytes asset, AudioResource& out);

  constexpr AssetStore(AssetReader& format, std::span<Slot> slots, const AssetMemory& memory)
      : memory(memory), format_(format), slots_(slots) {}

  // Stores the asset in place of the one that has the same number.
  IoStatus load(Bytes asset);
  const AudioResource* resourceForId(u32 id) const { return id < slots_.size() ? &slots_[id] : nullptr; }
  IoStatus lockWriteAccess(u32 id, bool lock);

  AssetMemory memory;

 private:
  IoStatus reserve_memory(Slot& slot, u32 size);

  AssetReader& format_;
  const std::span<Slot> slots_;
};
