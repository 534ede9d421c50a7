// Reports about the panel's wear and the state of the burn-in block.
#include <cstring>
#include <string_view>

#include "display/burnin/block.h"
#include "display/burnin/trace_ring.h"
#include "display/library/log.h"
#include "kernel/time/timer.h"

namespace GXV {

using State = UPBlock_BICS_v4::State;

const GXVBlockManager& BicTransfers::block_manager() const { return block_.block_manager(); }

void BicTransfers::register_handlers() {
  using Self = BicTransfers;
  GXVBlockManager& manager = block_.pipe.block_data;
  manager.add<&Self::get_bic_data>(bic_protocol::kCompensation, *this, {4, 4});
  manager.add<nullptr, &Self::set_bic_data>(bic_protocol::kCompensation, *this, {1, 1});
  manager.add<&Self::get_bis_data>(bic_protocol::kHistory, *this, {4, 4});
  manager.add<nullptr, &Self::set_bis_data>(bic_protocol::kHistory, *this, {3, 3});
  manager.add<&Self::get_configuration>(bic_protocol::kConfiguration, *this);
  manager.add<&Self::get_status>(bic_protocol::kStatus, *this);
  manager.add<&Self::get_bim>(bic_protocol::kBim, *this);
  manager.add<&Self::get_tbim>(bic_protocol::kTbim, *this);
  manager.add<&Self::get_sbim>(bic_protocol::kSbim, *this, {0, 1}, GXVBlockManager::kWithoutGate);
  manager.add<&Self::get_panel_id>(bic_protocol::kPanelId, *this, {0, 1});
}

// An incomplete transfer ends after a time limit. Otherwise it would block other transfers and the compensation if the
// host stops.
bool BicTransfers::is_active() const { return sequence_.is_active() && _ksq_timebase_now() < timeout_ends_; }

void BicTransfers::extend_timeout() {
  constexpr u64 kTimeout = 60'000'000;  // time limit in microseconds
  timeout_ends_ = _ksq_timebase_now() + _ksq_timer_us_to_ticks(kTimeout);
}
void BicTransfers::abandon() {
  timeout_ends_ = 0;
  end_transfer();
}

bool BicTransfers::can_access_hw() {
  const bool is_on = block_.can_access_hw();
  if (!is_on) abandon();
  return is_on;
}

BicTransferSequence::Answer BicTransfers::validate_xfer(const BicTransferSequence::Request& request) {
  if (!block_.processor_) {
    log_error("GXV BICS %s: transfer request too early (bgp unset).\n", __func__);
    return {GXV_NOT_READY};
  }
  if (request.chunk == 0 && request.id == 0 && !is_active()) {
    end_transfer();
    if (block_.state_ > State::kRunning) return {GXV_BUSY};  // the end of the transfer has started a job
  }
  const auto answer = sequence_.validate_xfer(request);
  if (answer.status == GXV_INVALID) end_transfer();
  if (answer.status == GXV_OK) extend_timeout();
  if (answer.status == GXV_OK && request.chunk == 0 && request.id == 0) derive_key();
  return answer;
}

void BicTransfers::derive_key() {
  const std::vector<u32> id = panel_id();
  make_bic_digest({}, key_, {reinterpret_cast<const u8*>(id.data()), id.size() * sizeof(u32)});
}

// The host repeats its request until the result is available. The first request starts the calculation.
template <typename Record, typename Start>
GXVStatus BicTransfers::get_statistics(Record& record, BicTransferKind kind, u32 state, Start start) {
  if (!can_access_hw()) return GXV_UNSUPPORTED;
  const bool is_bim = kind == BicTransferKind::bim;
  bic_trace(is_bim ? BicTrace::kBimRequest : BicTrace::kTbimRequest, block_.state_);
  if (!block_.processor_) {
    log_error("GXV BICS %s: transfer request too early (processor unset).\n",
              is_bim ? "get_bim" : "get_tbim");
    return GXV_NOT_READY;
  }
  if (block_.state_ != State::kRunning) return GXV_BUSY;
  if (sequence_.kind == kind && statistics_) {
    const GXVStatus status = statistics_status_;
    if (status == GXV_OK) std::memcpy(&record, statistics_.get(), sizeof record);
    return fail_transfer(status);
  }
  if (is_active()) return GXV_BUSY;
  end_transfer();
  if (block_.state_ != State::kRunning) return GXV_BUSY;  // the end of the transfer has started a job
  extend_timeout();
  statistics_ = std::make_unique<std::byte[]>(sizeof record);
  sequence_.kind = kind;
  block_.set_state(static_cast<State>(state));
  const GXVStatus status = start(*reinterpret_cast<Record*>(statistics_.get()));
  if (status != GXV_OK) on_statistics_ready({status});
  return GXV_BUSY;
}

GXVStatus BicTransfers::get_bim(BimRecord& record) {
  return get_statistics(record, BicTransferKind::bim, State::kBimCompute, [this](BimRecord& output) {
    return block_.processor_->request_bim(make_gated_completion<&BicTransfers::on_statistics_ready>(*this),
                                          output);
  });
}
GXVStatus BicTransfers::get_tbim(TbimRecord& record) {
  return get_statistics(record, BicTransferKind::tbim, State::kTbimCompute, [this](TbimRecord& output) {
    return block_.processor_->request_tbim(make_gated_completion<&BicTransfers::on_statistics_ready>(*this),
                                           output);
  });
}

void BicTransfers::on_statistics_ready(const BicResult& result) {
  bic_trace(BicTrace::kCompletion, block_.state_, result.status, static_cast<u32>(sequence_.kind));
  statistics_status_ = result.status;
  block_.set_state(State::kRunning);
}

GXVStatus BicTransfers::get_sbim(BicExposure::SbimRecord& record, BlockParameters parameters) {
  if (!block_.can_access_hw()) return GXV_UNSUPPORTED;
  return block_.exposure_.get_sbim_ungated(record, parameters.empty() || parameters[0]);
}

GXVStatus BicTransfers::get_configuration(bic_protocol::ConfigurationReport& record) {
  if (!block_.can_access_hw()) return GXV_UNSUPPORTED;
  const BicParams& params = *block_.params_;
  record = {.version = 1,
            .highest_level = params.highest_level,
            .reference_temperature = params.reference_temperature,
            .unit = params.unit,
            .highest_gain = params.highest_gain,
            .common_exponent = params.common_exponent,
            .level_exponent = params.level_exponent,
            .temperature_base = params.temperature_base,
            .ageing_exponent = params.ageing_exponent,
            .ageing_time = params.ageing_time,
            .polynomials = {params.exposure[0], params.exposure[1], params.exposure[2], params.gains},
            .slope = params.slope,
            .channel_scale = params.channel_scale,
            .level_coefficient = params.level_coefficient,
            .common_time = params.common_time};
  if (!block_.processor_) return GXV_OK;
  const u16 factor = block_.processor_->supports_scale({2, 2}) ? 2 : 1;
  record.history_scale = {factor, factor};
  record.history_word_count = history_word_count({factor, factor});
  return GXV_OK;
}

GXVStatus BicTransfers::get_status(bic_protocol::StatusReport& record) {
  record = {.version = 1, .is_accessible = block_.can_access_hw()};
  if (!record.is_accessible) return GXV_OK;
  record.is_initialised = block_.current_ && block_.current_->is_initialised;
  record.state = block_.state_;
  record.frames = block_.exposure_.main.count;
  record.retiring_swap = block_.retired_until_;
  record.wants_update = block_.is_update_requested_;
  record.is_busy = block_.exposure_.is_busy();
  record.transfer_kind = static_cast<u32>(sequence_.kind);
  record.total = sequence_.total;
  record.next_chunk = sequence_.next_chunk;
  return GXV_OK;
}

// An identifier that is too long is truncated.
GXVStatus BicTransfers::get_panel_id(bic_protocol::PanelIdReport& record) {
  if (!block_.can_access_hw()) return GXV_UNSUPPORTED;
  const std::vector<u32> id = panel_id();
  record = {.version = 1, .length = static_cast<u32>(std::min(4 * id.size(), record.id.size()))};
  std::memcpy(record.id.data(), id.data(), record.length);
  return GXV_OK;
}

std::vector<u8> BicTransfers::serial_number() {
  constexpr std::string_view kFake = "FAKE_PANEL_ID";
  std::vector<u8> id = block_.pipe.read_host_product_property("coverglass-serial-number");
  if (id.empty() || id.size() > bic_protocol::kMaxPanelIdLength) {
    if (!std::exchange(has_fake_id_, true))
      log_error("GXV BICS %s: Panel serial number invalid, using fake panel ID\n", "panel_id");
    id.assign(kFake.begin(), kFake.end());
  }
  return id;
}

std::vector<u32> BicTransfers::panel_id() {
  const std::vector<u8> id = serial_number();
  std::vector<u32> words((id.size() + 3) / 4);
  std::memcpy(words.data(), id.data(), id.size());
  return words;
}

}  // namespace GXV
