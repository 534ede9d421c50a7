// Manual switching of a node by the host, independent of the audio chains (chain.h).
#include "hub/audio/failure.h"
#include "hub/audio/graph/node.h"
#include "hub/framework/log.h"

using enum AudioState;

// Changes one of the two switches, power or sample processing. Both together determine the state that the manual client
// requests.
IoStatus AudioNode::request_state_for_host(u32 property, u32& flag, bool on) {
  const u32 before = std::exchange(flag, on);
  const AudioState requested = runs_manually_ ? running : is_powered_manually_ ? powered : idle;
  IoStatus status = requestStateChange(kManualClientNumber, requested);
  if (status != IoStatus::ok && on) {
    flag = before;
    return status;
  }
  if (!also_switches_connected_nodes()) return status;
  const u32 value = on;
  status = first_failure(status, propagatePropertyChangeUpstream(property, bytes_of(value)));
  if (!on || status == IoStatus::ok)
    status = first_failure(status, propagatePropertyChangeDownstream(property, bytes_of(value)));
  if (status != IoStatus::ok && on && !before) ignore(request_state_for_host(property, flag, false));
  return status;
}

IoStatus AudioNode::set_powered(const u32& on) {
  if (!on && runs_manually_) return log_node_failure(log_failed_state_change(idle, IoStatus::not_permitted));
  return request_state_for_host(kPreWarmed, is_powered_manually_, on != 0);
}
IoStatus AudioNode::setRunning(const u32& on) {
  if (on && state_ < powered)
    return log_node_failure(log_failed_state_change(
        running, is_changing_state() ? IoStatus::no_mapping : IoStatus::not_permitted));
  return request_state_for_host(kIORunning, runs_manually_, on != 0);
}

IoStatus AudioNode::set_enabled(AudioNodeBase& node, Bytes data) {
  auto& self = static_cast<AudioNode&>(node);
  const u8 value = Reader(data).read<u8>();
  const IoStatus status = data.empty() ? IoStatus::bad_argument : self.perform_enable(value);
  if (status == IoStatus::ok) self.is_enabled_ = value;
  return status;
}

IoStatus AudioNode::propagate(AudioDirection direction, u32 id, Bytes data) const {
  if (data.empty()) return log_node_failure(IoStatus::bad_argument);
  IoStatus status = IoStatus::ok;
  for_each_neighbour(direction, [&](AudioNode& neighbour) {
    if (status == IoStatus::ok) status = neighbour.setProperty(id, data);
    if (status == IoStatus::ok) status = neighbour.propagate(direction, id, data);
  });
  return status;
}

// Returns whether the node is in a state between idle and powered. Only a chain (chain.h) requests such states; the
// host's manual switches do not.
bool AudioNode::is_changing_state() const { return state_ != idle && state_ < powered; }

IoStatus AudioNode::powerEnable() {
  if (is_changing_state()) return log_node_failure(IoStatus::no_mapping);
  return state_ == idle ? setProperty32(kPreWarmed, true) : IoStatus::ok;
}
IoStatus AudioNode::powerDisable() {
  if (is_changing_state()) return log_node_failure(IoStatus::no_mapping);
  if (state_ == running) return log_node_failure(IoStatus::busy);
  return state_ == powered ? setProperty32(kPreWarmed, false) : IoStatus::ok;
}
IoStatus AudioNode::startIO() {
  if (is_changing_state()) return log_node_failure(IoStatus::no_mapping);
  if (state_ == idle) return log_node_failure(IoStatus::not_ready);
  return state_ == powered ? setProperty32(kIORunning, true) : IoStatus::ok;
}
IoStatus AudioNode::stopIO() {
  if (is_changing_state()) return log_node_failure(IoStatus::no_mapping);
  return state_ == running ? setProperty32(kIORunning, false) : IoStatus::ok;
}

bool AudioNode::isPowerEnableAllowed() const {
  if (state_ == running)
    HMX_log(kLogAudioError, "Power enable request on node '%s' ignored (io running), state <%s>, iorun %d",
            FourCharacterText(record->identifier).text, FourCharacterText(state_code(state_)).text,
            runs_manually_);
  return state_ != running && !is_changing_state() && !is_changing_;
}
bool AudioNode::isPowerDisableAllowed() const {
  if (state_ == running)
    HMX_log(kLogAudioError, "Power disable request on node '%s' ignored (io running), state <%s>, iorun %d",
            FourCharacterText(record->identifier).text, FourCharacterText(state_code(state_)).text,
            runs_manually_);
  return state_ != running && !is_changing_state() && !is_changing_;
}
