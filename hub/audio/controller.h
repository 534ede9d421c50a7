// Node 'cntl': properties of the audio service itself.
#pragma once
#include "hub/audio/graph/node_base.h"
#include "hub/audio/protocol.h"

class AudioControllerNode final : public AudioNodeBase {
 public:
  IoStatus init(RunLoop&) override;

  static bool has_property(u32 property) {
    return property >= kControllerId && property <= kRegisterProviderListener;
  }

 private:
  static const NodeProperties kProperties;
  const NodeProperties& properties() const override { return kProperties; }

  u32 identifier_ = 'cntl', nodes_ = 0, chains_ = std::size(kAudioChains), revision_ = 2;
  VariableSizeRecord<std::array<char, 7>> version_;
  VariableSizeRecord<std::array<char, 61>> build_;
  VariableSizeRecord<std::array<char, 16>> platform_;
};
