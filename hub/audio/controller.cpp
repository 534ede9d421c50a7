#include "hub/audio/controller.h"

#include <string_view>

#include "hub/audio/build_time.h"
#include "hub/audio/failure.h"
#include "hub/audio/service.h"
#include "kernel/image/version.h"

namespace {
// Appends a text to a zero-terminated text.
template <u64 size>
void append_text(VariableSizeRecord<std::array<char, size>>& out, std::string_view text) {
  const std::string_view before(out.value.data());
  const u64 room = size - 1 - before.size();
  std::ranges::copy(text.substr(0, room), out.value.begin() + before.size());
}

IoStatus list_chains(const AudioNodeBase&, Writer& out) {
  return log_node_failure(FailureKind::call, "mClientManagers->toSelector32Vec(propertyData, sz)",
                          kClientManagers.toSelector32Vec(out));
}

IoStatus get_empty_value(const AudioNodeBase&, Writer&) { return IoStatus::ok; }
template <u32 node>
IoStatus register_listener(AudioNodeBase&, Bytes data) {
  return setDeviceProperty(node, kListenerRegistrationProperty, data);
}
}  // namespace

IoStatus AudioControllerNode::init(RunLoop&) {
  const std::string_view version = KSQ_version_identity;
  nodes_ = kAllAudioNodes.size();
  append_text(version_, version.substr(0, version.rfind('.')));
  for (const std::string_view part :
       {std::string_view(KSQ_client_version_string), {" "}, version, {" built: "}, {audio_build_time}})
    append_text(build_, part);
  append_text(platform_, "watch");
  return IoStatus::ok;
}

constinit const NodeProperties AudioControllerNode::kProperties{
    .inherited = nullptr,
    .own =
        {
            writable_property<&AudioControllerNode::identifier_>(kControllerId),
            writable_property<&AudioControllerNode::nodes_>(kNodeCount),
            writable_property<&AudioControllerNode::chains_>(kClientManagerCount),
            variable_size_property<&AudioControllerNode::version_>(kFirmwareVersion),
            variable_size_property<&AudioControllerNode::build_>(kFirmwareBuildInfo),
            variable_size_property<&AudioControllerNode::platform_>(kPlatformName),
            {kRegisterVoiceTriggerListener, get_empty_value, register_listener<'vt0 '>},
            writable_property<&AudioControllerNode::revision_>(kRevision),
            {kClientManagerList, list_chains, [](AudioNodeBase&, Bytes) { return IoStatus::unsupported; }},
            {kNodeIndexInfo, get_empty_value,
             [](AudioNodeBase&, Bytes) {
               return log_node_failure(FailureKind::condition,
                                       "!((property == ControllerProperties::kNidexInfoProperty))",
                                       IoStatus::not_writable);
             }},
            {kRegisterExposureListener, get_empty_value, register_listener<'sen0'>},
            {kRegisterProviderListener, nullptr, register_listener<'prov'>},
        },
};
