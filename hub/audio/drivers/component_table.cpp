#include "hub/audio/drivers/component_table.h"

#include "common/reader.h"
#include "hub/audio/drivers/clocks.h"
#include "hub/audio/drivers/component.h"
#include "hub/audio/drivers/krov/connects.h"
#include "hub/audio/drivers/mca/fifo.h"
#include "hub/audio/drivers/mca/serial_unit.h"
#include "hub/audio/drivers/use_count.h"

namespace {
using krov::Connect;
using mca::FifoConfiguration;

struct Name {
  u32 id, type;
};
struct Kind {
  u32 count;
  Name (*name_of)(u32 index);
  u32 configuration_size;
  bool (*accepts)(u32 index, Reader configuration);
  IoStatus (*configure)(u32 index, Reader configuration);        // null: when it goes on
  IoStatus (*enable)(u32 index, Reader configuration, bool on);  // null: it has no switch
  IoStatus (*reset)(u32 index);                                  // null: there is nothing to reset
};

// 'ltf0' to 'lt11'
constexpr u32 numbered(u32 first, u32 number) {
  return number < 10 ? first + number : (first & 0xFFFF'0000) + ('1' << 8) + '0' + number - 10;
}

constexpr Block block(u32 index) { return static_cast<Block>(index); }
constexpr Kind kClocks{
    .count = kBlocks,
    .name_of =
        [](u32 index) {
          return Name{record_of(block(index)).id, record_of(block(index)).kind.type};
        },
    .configuration_size = sizeof(ClockChoice),
    .accepts =
        [](u32 index, Reader configuration) {
          const auto choice = configuration.read<ClockChoice>();
          return choice.clock == block(index) && isValidConfig(choice);
        },
    .configure = [](u32, Reader configuration) { return configure(configuration.read<ClockChoice>()); },
    .enable = [](u32 index, Reader, bool on) { return enable(block(index), on); },
    .reset =
        [](u32 index) { return record_of(block(index)).kind.reset ? reset(block(index)) : IoStatus::ok; },
};

// FIFOs and serial units: of each number one that receives and one that transmits.
constexpr bool transmits(u32 index) { return index % 2; }

constexpr Kind kFifos{
    .count = 2 * mca::kFifos,
    .name_of =
        [](u32 index) {
          const u32 fifo = index / 2;
          if (fifo < mca::kPortFifos)
            return Name{'fi0a' + (fifo / 2 << 8) + fifo % 2, transmits(index) ? u32{'tfif'} : u32{'rfif'}};
          return Name{numbered(transmits(index) ? 'ltf0' : 'lrf0', fifo - mca::kPortFifos),
                      transmits(index) ? u32{'letf'} : u32{'lerf'}};
        },
    .configuration_size = sizeof(FifoConfiguration),
    .accepts =
        [](u32 index, Reader configuration) {
          return mca::isValidConfig(index / 2, transmits(index), configuration.read<FifoConfiguration>());
        },
    .configure =
        [](u32 index, Reader configuration) {
          return mca::configure(index / 2, transmits(index), configuration.read<FifoConfiguration>());
        },
    .enable = nullptr,
    .reset = [](u32 index) { return mca::reset(index / 2, transmits(index)); },
};

constexpr Kind kSerialUnits{
    .count = 2 * mca::kSerialUnits,
    .name_of =
        [](u32 index) {
          const u32 unit = index / 2;
          const u32 first = unit < mca::kPortUnits ? 'mc0a' : 'lc0a';
          const u32 number = unit < mca::kPortUnits ? unit : unit - mca::kPortUnits;
          return Name{first + (number / 2 << 8) + number % 2, transmits(index) ? u32{'tser'} : u32{'rser'}};
        },
    .configuration_size = sizeof(SerialUnitChoice),
    .accepts =
        [](u32 index, Reader configuration) {
          const auto [stream, unit] = configuration.read<SerialUnitChoice>();
          return stream && unit && stream->frame_generator &&
                 mca::getSyncGenIndex(stream->frame_generator->generator) &&
                 mca::getSerDesIndex(unit->unit) == index / 2 && unit->transmits == transmits(index) &&
                 mca::isValidConfig(*unit);
        },
    .configure = nullptr,
    .enable =
        [](u32, Reader configuration, bool on) {
          const auto [stream, unit] = configuration.read<SerialUnitChoice>();
          return mca::enable(*stream, *unit, on);
        },
    .reset = [](u32 index) { return mca::reset_unit(index / 2, transmits(index)); },
};

template <Connect::Kind kind, bool transmits, u32 first>
constexpr Kind connects(u32 count) {
  return {
      .count = count,
      .name_of =
          [](u32 index) {
            return Name{numbered(first, index), kind == Connect::serial ? u32{'lmca'} : u32{'lpdm'}};
          },
      .configuration_size = sizeof(Connect),
      .accepts =
          [](u32 index, Reader configuration) {
            const auto connect = configuration.read<Connect>();
            return connect.kind == kind && connect.transmits == transmits && connect.index == index &&
                   isValidConfig(connect);
          },
      .configure = nullptr,
      .enable =
          [](u32, Reader configuration, bool on) {
            const auto connect = configuration.read<Connect>();
            return krov::enable({&connect, 1}, on);
          },
      .reset = nullptr,
  };
}

constexpr Kind kKinds[] = {
    kClocks,
    kFifos,
    kSerialUnits,
    connects<Connect::serial, false, 'rmc0'>(12),
    connects<Connect::serial, true, 'tmc0'>(12),
    connects<Connect::pdm, false, 'rpc0'>(6),
    connects<Connect::pdm, true, 'tpc0'>(2),
};

class Row final : public Component {
 public:
  Row(const Kind& kind, u32 index, const Name& name)
      : Component(name.id, name.type), kind_(kind), index_(index) {}

  bool isEnabled() const override { return kind_.enable ? users_ : Component::isEnabled(); }

 private:
  std::span<std::byte> configuration() override {
    return std::span(configuration_).first(kind_.configuration_size);
  }
  bool accepts(Bytes configuration) const override {
    return configuration.size() == kind_.configuration_size && kind_.accepts(index_, Reader(configuration));
  }

  IoStatus performInit() override {
    const bool always_runs = type() == 'osc ';
    return always_runs ? enable(true) : IoStatus::ok;
  }
  IoStatus performConfigure() override {
    if (kind_.configure) return kind_.configure(index_, Reader(configuration()));
    return isEnabled() ? IoStatus::busy : IoStatus::ok;
  }
  IoStatus performEnable(bool on) override {
    if (!kind_.enable) return IoStatus::ok;
    if (on && !kind_.configure && !isConfigured()) return IoStatus::unsupported;
    return users_.modifyRefCount(
        on, [this](bool on) { return kind_.enable(index_, Reader(configuration()), on); });
  }
  IoStatus performReset() override { return kind_.reset ? kind_.reset(index_) : IoStatus::ok; }

  const Kind& kind_;
  const u32 index_;
  UseCount users_;
  alignas(8) std::array<std::byte, 16> configuration_{};
};
static_assert(sizeof(ClockChoice) <= 16 && sizeof(SerialUnitChoice) <= 16);
}  // namespace

// They stay for good.
IoStatus start_components() {
  for (const Kind& kind : kKinds)
    for (u32 index = 0; index < kind.count; ++index) {
      Row* const row = new Row(kind, index, kind.name_of(index));
      if (const IoStatus status = row->init(); status != IoStatus::ok) return status;
    }
  return IoStatus::ok;
}
