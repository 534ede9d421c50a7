// Node 'lpfw': stores the firmware of the audio processor, which the host provides.
#pragma once
#include "hub/audio/failure.h"
#include "hub/audio/graph/node_base.h"

class KrovFirmwareNode final : public AudioNodeBase {
 public:
  static constexpr u32 kMaxImageSize = 46'832;

  const std::byte* getBuffer() const;
  u32 getSize() const { return size_; }
  Bytes image() const { return {getBuffer(), getSize()}; }

  // Setting an unknown property has no effect, but returns no error.
  IoStatus setProperty(u32 id, Bytes data) override {
    return id < kImage || id > kUnused ? IoStatus::ok : AudioNodeBase::setProperty(id, data);
  }

  IoStatus readRegister(Bytes address, std::span<std::byte> data) override;
  IoStatus writeRegister(Bytes address, Bytes data) override;

 private:
  static const NodeProperties kProperties;
  const NodeProperties& properties() const override { return kProperties; }

  enum Property : u32 { kImage = 200, kMaxFirmwareSize, kSize, kChecksum, kUnused };

  static IoStatus load(AudioNodeBase& node, Bytes image);
  void updateWithResourceNoDescriptor(Bytes image);
  static IoStatus refuse(AudioNodeBase&, Bytes) { return log_node_failure(IoStatus::not_writable); }
  IoStatus find(Bytes address, u64 size, std::span<std::byte>& range);
  u32 max_image_size() const { return kMaxImageSize; }
  u32 checksum() const;  // sum of the firmware's words

  u32 size_ = 0;
};

extern KrovFirmwareNode krov_firmware;
