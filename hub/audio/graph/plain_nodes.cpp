// Nodes of the audio graph that only have properties.
#include <string_view>

#include "hub/audio/graph/node_base.h"
#include "hub/framework/log.h"
#include "kernel/image/version.h"

namespace {
// Node 'datr': information about the drivers and the hardware.
class DriverInfoNode final : public AudioNodeBase {
 public:
  IoStatus init(RunLoop&) override {
    HMX_log(kLogDebug, "Using %s %s", kChipName, KSQ_client_version_string);
    return IoStatus::ok;
  }

 private:
  static constexpr char kChipName[] = "Z7740";

  static const NodeProperties kProperties;
  const NodeProperties& properties() const override { return kProperties; }

  template <u64 size>
  static IoStatus write_text(std::string_view text, Writer& out) {
    std::array<char, size> field{};
    std::ranges::copy(text.substr(0, size - 1), field.begin());
    return out.write(field) ? IoStatus::ok : IoStatus::bad_argument;
  }
};
constinit const NodeProperties DriverInfoNode::kProperties{
    .inherited = &AudioNodeBase::kProperties,
    .own =
        {
            {200,
             [](const AudioNodeBase&, Writer& out) { return write_text<60>(KSQ_client_version_string, out); },
             nullptr},
            {201, [](const AudioNodeBase&, Writer& out) { return write_text<12>(kChipName, out); }, nullptr},
        },
};

// Node 'edtC': stores settings of the host.
class SettingsNode final : public AudioNodeBase {};

constinit DriverInfoNode drivers;
constinit SettingsNode settings;
}  // namespace

AUDIO_NODE(datr, drivers);
AUDIO_NODE(edtc, settings);
