// The audio processor in the graph: nodes for the processor itself, its data paths, and the clock and power of the DMA
// shim that feeds them.
#include "hub/audio/assets/firmware_node.h"
#include "hub/audio/drivers/clocks.h"
#include "hub/audio/drivers/component_table.h"
#include "hub/audio/drivers/krov/data_paths.h"
#include "hub/audio/drivers/krov/processor.h"
#include "hub/audio/drivers/use_count.h"
#include "hub/audio/failure.h"
#include "hub/audio/graph/switched_node.h"
#include "hub/audio/playback/named_switch.h"
#include "hub/audio/trace.h"
#include "hub/framework/patches.h"
#include "kernel/host/io_reporting.h"

namespace {
class KrovProcessorNode final : public SwitchedNode {
 public:
  constexpr KrovProcessorNode() : SwitchedNode(AudioState::pre_warm1) {}

  IoStatus init(RunLoop& run_loop) override { return start_components(run_loop); }

  void ready() override {
    constexpr u32 kStops = 1 << 4, kNeverStops = 1 << 3;
    const u32 options = hub_patch_audio_debug.value;
    krov::setIsDebugEnabled((options & (kStops | kNeverStops)) == kStops);
    const KSQ_ioreport_channel channel{.id = pack_name("KROVFAIL"),
                                       .name = "KROVFailCount",
                                       .group = "BEVAudioFW",
                                       .category = 256,
                                       .unit = kUnitCount,
                                       .count = 1,
                                       .kind = kIoReportSimple,
                                       .provider = {},
                                       .context = nullptr};
    const auto count = [](void* node) -> u64 {
      return static_cast<KrovProcessorNode*>(node)->failures_ & 0xFF;
    };
    const bool is_told = _ksq_ioreport_add_simple(&channel, count, this) == KSQ_ST_OK;
    ignore(log_node_failure(FailureKind::call,
                            "BEVAudioIOReporting::registerReportSimpleCount(&mKrovFailureCountReport)",
                            is_told ? IoStatus::ok : IoStatus::error));
  }

  // Ignores writes, so that the host cannot switch the audio processor: only chains (chain.h) may do that. Writes to
  // the two properties of this class are refused, because these are read-only.
  IoStatus setProperty(u32 id, Bytes) override {
    return id == kMaxRecordBytes || id == kUnused ? log_node_failure(IoStatus::not_writable) : IoStatus::ok;
  }

  IoStatus readRegister(Bytes address, std::span<std::byte> data) override {
    u64 offset;
    const IoStatus status = find_register(address, offset);
    if (status != IoStatus::ok) return status;
    return log_node_failure(FailureKind::call, "mKROVAudioControl.readRegister(offset, data, inDataSize)",
                            krov::read(offset, data));
  }
  IoStatus writeRegister(Bytes address, Bytes data) override {
    u64 offset;
    const IoStatus status = find_register(address, offset);
    if (status != IoStatus::ok) return status;
    return log_node_failure(FailureKind::call, "mKROVAudioControl.writeRegister(offset, data, inDataSize)",
                            krov::write(offset, data));
  }

 private:
  static const NodeProperties kProperties;
  const NodeProperties& properties() const override { return kProperties; }

  enum Property : u32 { kMaxRecordBytes = 204, kUnused };

  IoStatus find_register(Bytes address, u64& offset) const {
    Reader reader(address);
    offset = reader.read<u64>();
    if (!is_on()) return IoStatus::not_running;
    return log_node_failure(FailureKind::pointer, "inAddress",
                            reader.failed() ? IoStatus::bad_argument : IoStatus::ok);
  }

  IoStatus enable(bool on) override {
    using enum AudioState;
    // A failed start has already switched everything off.
    if (!on && !krov::audio_processor_control.is_on()) return IoStatus::ok;
    const IoStatus status =
        trace_step(record->identifier, steps_, on ? pre_warm0 : pre_warm1, on ? pre_warm1 : pre_warm0,
                   [on] { return on ? krov::start(krov_firmware.image()) : krov::stop(); });
    failures_ += status != IoStatus::ok;
    return log_node_failure(FailureKind::call, on ? "_enableKrovs(true)" : "_enableKrovs(false)", status);
  }

  u32 max_record_bytes() const { return krov::kMaxRecordBytes; }
  u32 unused_property_value() const { return 0; }

  u32 steps_ = 0, failures_ = 0;  // `failures_`: failed starts and stops of the processor
};
constinit const NodeProperties KrovProcessorNode::kProperties{
    .inherited = &AudioNode::kProperties,
    .own = {readable_property<&KrovProcessorNode::max_record_bytes>(kMaxRecordBytes),
            readable_property<&KrovProcessorNode::unused_property_value>(kUnused)},
};

class NodeWithEnableFunction final : public SwitchedNode {
 public:
  constexpr NodeWithEnableFunction(AudioState state, IoStatus (&enable)(bool on))
      : SwitchedNode(state), enable_(enable) {}

 private:
  IoStatus enable(bool on) override { return enable_(on); }

  IoStatus (&enable_)(bool on);
};

template <KrovPath path>
IoStatus enable_path(bool on) {
  return log_node_failure(FailureKind::call, on ? "_enableKROVData(true)" : "_enableKROVData(false)",
                          enable(path, on));
}
IoStatus enable_control(bool on) {
  return log_node_failure(FailureKind::call, on ? "_enableThread(true)" : "_enableThread(false)",
                          enable_haptic_control(on));
}

IoStatus enable_dma(bool on) {
  static constexpr NamedEnableFunction kSwitches[] = {
      {"mPMGRClkGen->configure()", "mPMGRClkGen->clearConfig()",
       [](bool on) {
         return on ? configure(ClockSetup{ClockBlockId::ashm_clock, ClockBlockId::plla, 24'000'000})
                   : IoStatus::ok;
       }},
      {"mPMGRClkGen->enable(true)", "mPMGRClkGen->enable(false)",
       [](bool on) { return enable(ClockBlockId::ashm_clock, on); }},
      {"mPMGRBlock.enable(true)", "mPMGRBlock.enable(false)",
       [](bool on) { return enable(ClockBlockId::adma, on); }}};
  static constinit UseFlag blocks;
  return log_node_failure(FailureKind::call, on ? "_enablePMGR(true)" : "_enablePMGR(false)",
                          blocks.enable(on, [](bool on) { return enable_all(kSwitches, on); }));
}

using enum AudioState;
constinit KrovProcessorNode processor;
constinit NodeWithEnableFunction haptic(powered, enable_path<KrovPath::haptic>);
constinit NodeWithEnableFunction haptic_debug(powered, enable_path<KrovPath::haptic_debug>);
constinit NodeWithEnableFunction detent(running, enable_path<KrovPath::detent>);
constinit NodeWithEnableFunction audio(powered, enable_path<KrovPath::audio>);
constinit NodeWithEnableFunction haptic_control(powered, enable_control);
constinit NodeWithEnableFunction dma(pre_warm1, enable_dma);
}  // namespace

AUDIO_NODE(krov, processor);
AUDIO_NODE(hpdt, haptic);
AUDIO_NODE(hddt, haptic_debug);
AUDIO_NODE(dtdt, detent);
AUDIO_NODE(addt, audio);
AUDIO_NODE(hpct, haptic_control);
AUDIO_NODE(apsr, dma);
