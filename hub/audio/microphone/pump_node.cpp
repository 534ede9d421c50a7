// Node 'in0 ': the pump. It copies the microphone's samples to all nodes that use them. Manual switching of this node,
// or a wrist raise if the host has enabled that, switches the whole path.
#include "hub/audio/failure.h"
#include "hub/audio/graph/io_handler.h"
#include "hub/audio/host_reports.h"
#include "hub/audio/protocol.h"
#include "hub/audio/service.h"
#include "hub/audio/trace.h"
#include "hub/sensors/systick.h"

namespace {
alignas(8) constinit std::array<std::byte, 1664> buffer{};

class PumpNode final : public IoHandlerNode {
 public:
  constexpr PumpNode() : IoHandlerNode(buffer) {}

  IoStatus init(RunLoop& run_loop) override {
    tick_.init<&PumpNode::pump>(this);
    run_loop.addEventSource(tick_);
    return IoStatus::ok;
  }

  void wakeHint() override {
    if (!listens_on_gesture_) return;
    trace(AudioEvent::wrist_raised, record->identifier);
    const IoStatus status = listen();
    if (status == IoStatus::ok) send_wake_packet(record->identifier);
    report("WakeHint", status);
    trace(AudioEvent::wrist_raise_handled, record->identifier, static_cast<u32>(status));
  }

 private:
  static const NodeProperties kProperties;
  const NodeProperties& properties() const override { return kProperties; }

  static constexpr u64 kPeriod = 20'000;
  // Samples are copied when they fill at least 1/8 of the buffer.
  static constexpr u32 kDivisorForMinFillLevel = 8;

  bool also_switches_connected_nodes() const override { return true; }
  IoStatus perform_state_change(AudioState from, AudioState to) override {
    if (to == AudioState::running) tick_.start(kPeriod);
    if (from == AudioState::running) tick_.stop();
    return IoStatus::ok;
  }

  void pump() {
    bool has_ended = false;
    if (state() == AudioState::running) move_frames(capacity() / kDivisorForMinFillLevel, has_ended);
    if (has_ended) ignore(setProperty32(kIORunning, false));
  }

  IoStatus listen() {
    const IoStatus status =
        log_node_failure(FailureKind::call, "setProperty(AudioNodeProperties::kPreWarmed, true)",
                         setProperty32(kPreWarmed, true));
    if (status != IoStatus::ok) return status;
    return log_node_failure(FailureKind::call, "setProperty(AudioNodeProperties::kIORunning, true)",
                            setProperty32(kIORunning, true));
  }
  static IoStatus set_listens_on_gesture(AudioNodeBase& node, Bytes data) {
    if (data.size() != sizeof(u32))
      return log_node_failure(FailureKind::condition, "!(sizeof(uint32_t) != inPropertyDataSize)",
                              IoStatus::bad_argument);
    return static_cast<PumpNode&>(node).listen_on_gesture(Reader(data).read<u32>());
  }
  IoStatus listen_on_gesture(u32 on) {
    if (!may_listen_on_gesture_)
      return log_node_failure(FailureKind::condition,
                              "mPropertyTable[IOHandlerProperties::kSupportsListeningOnGestureProp].value",
                              IoStatus::unsupported);
    if (on == 1)
      if (const IoStatus status = log_node_failure(FailureKind::call, "getProvider()->registerForWakeHint()",
                                                   registerForWakeHint());
          status != IoStatus::ok)
        return status;
    listens_on_gesture_ = on;
    return IoStatus::ok;
  }

  // The host records with the chain 'lpai', so the selected microphone channels are a property of that chain.
  static AudioNodeBase& recording_chain() { return *audio_node_record(AudioNodeId::lpai).node(); }
  static IoStatus get_channel_control(const AudioNodeBase&, Writer& out) {
    constexpr u32 kMasks = 16;  // in bytes
    return out.remaining() < kMasks
               ? log_node_failure(FailureKind::condition, "!(sizeof(BEVChannelControl) > *outPropertySize)",
                                  IoStatus::bad_argument)
               : recording_chain().getProperty(kChannelControlProperty, out);
  }

  u32 unused_ = 0, may_listen_on_gesture_ = 0, listens_on_gesture_ = 0;
  // This timer continues while sensors are suspended, because the microphone does not depend on them.
  SystickTimerSource tick_{1 << kSensorsSuspended};
};

constinit const NodeProperties PumpNode::kProperties{
    .inherited = &AudioNode::kProperties,
    .own =
        {
            writable_property<&PumpNode::unused_>(200),
            {201, get_channel_control,
             [](AudioNodeBase&, Bytes data) {
               return recording_chain().setProperty(kChannelControlProperty, data);
             }},
            writable_property<&PumpNode::may_listen_on_gesture_>(202),
            readable_property<&PumpNode::listens_on_gesture_>(203, set_listens_on_gesture),
        },
};

constinit PumpNode pump;
}  // namespace

AUDIO_NODE(in0, pump);
