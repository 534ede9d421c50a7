// Transfers the burn-in history, which the host stores while the firmware is not running. The history also contains the
// time for which the panel was on.
#include <cstring>

#include "display/burnin/block.h"
#include "display/burnin/trace_ring.h"
#include "display/library/log.h"

namespace GXV {
namespace {
using State = UPBlock_BICS_v4::State;

struct Request {
  explicit Request(BlockParameters parameters)
      : chunk(static_cast<u32>(parameters[0]) & ~bic_protocol::kMigrationFlag),
        is_migration(parameters[0] & bic_protocol::kMigrationFlag),
        scale{static_cast<u16>(parameters[1]), static_cast<u16>(parameters[2])},
        transfer(parameters.size() > 3 ? static_cast<u32>(parameters[3]) : 0) {}
  u32 chunk;
  bool is_migration;
  BicSubsampling scale;
  u32 transfer;
};

u32 bytes_to_words(u32 bytes) { return (bytes + 3) / 4; }
}  // namespace

u32 BicTransfers::history_word_count(BicSubsampling scale) const {
  return bytes_to_words(block_.processor_->history_bytes(scale)) + (block_.vsh_ ? kVshRecordWordCount : 0) +
         kScreenTimeWordCount;
}

void BicTransfers::append_saved_data(std::span<u32> words) const {
  if (block_.vsh_) {
    const VshRecord vsh = block_.vsh_->get_vsh_record();
    std::memcpy(words.data(), &vsh, sizeof vsh);
    words = words.subspan(kVshRecordWordCount);
  }
  const u64 seconds = block_.screen_time_.seconds();
  std::memcpy(words.data(), &seconds, sizeof seconds);
}

// Restores the VSH record and the panel's on-time, which are saved behind the history. Either may be missing. For a new
// panel, both are missing.
void BicTransfers::restore_saved_data(std::span<const u32> words) {
  VshRecord vsh{};
  if (words.size() >= kVshRecordWordCount) {
    std::memcpy(&vsh, words.data(), sizeof vsh);
    words = words.subspan(kVshRecordWordCount);
  }
  if (block_.vsh_) block_.vsh_->restore_vsh_record(vsh);
  u64 seconds = 0;
  if (!words.empty()) std::memcpy(&seconds, words.data(), sizeof seconds);
  block_.screen_time_.restore(seconds);
}

GXVStatus BicTransfers::get_bis_data(Chunk& record, BlockParameters parameters) {
  const Request request(parameters);
  const bool is_running = block_.state_ == State::kRunning;
  if (!can_access_hw() || !block_.processor_ || !block_.processor_->supports_scale(request.scale))
    return GXV_UNSUPPORTED;
  if (request.chunk == 0) {
    bic_trace(BicTrace::kExportRequest, block_.state_, 0, request.transfer, static_cast<u32>(sequence_.kind));
    if (!is_running) return GXV_BUSY;
  }
  const auto [status, retry] = validate_xfer({.kind = BicTransferKind::history_export,
                                              .chunk = request.chunk,
                                              .scale = request.scale,
                                              .id = request.transfer,
                                              .is_possible = is_running});
  record.retry = retry;
  record.transfer = sequence_.id;
  record.key = key_;
  if (status != GXV_OK || retry) return status;
  if (!history_) {
    record.retry = 1;
    sequence_.repeat(0);
    if (collect_exposure()) return GXV_OK;
    const GXVStatus begun = begin_history_export(request.is_migration);
    return begun == GXV_OK ? begun : fail_transfer(begun);
  }
  record.total = sequence_.total;
  const u32 offset = request.chunk * Chunk::kWordCount;
  std::ranges::copy(history_.as<u32>().subspan(offset, std::min(Chunk::kWordCount, sequence_.total - offset)),
                    record.words.begin());
  if (sequence_.is_last(request.chunk)) end_transfer();
  return GXV_OK;
}

// Adds all wear to the history before it is saved: first the statistics of the displayed frame to the sums of earlier
// frames, then these sums to the history. Returns true while this is in progress; the host then repeats its request.
// Frames that are displayed in the meantime are included when the history is saved the next time.
bool BicTransfers::collect_exposure() {
  BicExposure& exposure = block_.exposure_;
  if (collected_ == kNoExposureAdded && !exposure.is_busy()) {
    collected_ = kFrameAddedToExposureSums;
    block_.record_exposure(true);
  }
  if (collected_ == kFrameAddedToExposureSums && !exposure.is_busy()) {
    collected_ = kExposureSumsAddedToHistory;
    if (exposure.main.count) block_.update_history();
  }
  return collected_ != kExposureSumsAddedToHistory || block_.state_ != State::kRunning;
}

GXVStatus BicTransfers::begin_history_export(bool is_migration) {
  sequence_.total = history_word_count(sequence_.scale);
  if (const GXVStatus status = iomem_alloc(history_, 4 * sequence_.total); status != GXV_OK) {
    log_error("GXV BICS %s: buf alloc fail\n", "get_bis_data");
    return status;
  }
  history_.invalidate_cache();
  block_.set_state(State::kHistoryExport);
  const GXVStatus status = block_.processor_->export_saved_history(
      make_gated_completion<&BicTransfers::on_history_exported>(*this), history_, sequence_.scale,
      is_migration);
  if (status != GXV_OK) block_.set_state(State::kRunning);
  return status;
}

void BicTransfers::on_history_exported(const BicResult& result) {
  bic_trace(BicTrace::kCompletion, block_.state_, result.status, static_cast<u32>(sequence_.kind));
  if (result.status == GXV_OK) append_saved_data(history_.as<u32>().subspan(bytes_to_words(result.size)));
  block_.set_state(State::kRunning);
  if (result.status == GXV_OK) {
    block_.publish_screen_time();
    return;
  }
  log_error("GXV BICS: history export failed [%X]\n", result.status);
  end_transfer();
}

// --- From the host ---------------------------------------------------------------------------------------------------

GXVStatus BicTransfers::set_bis_data(const Chunk& record, BlockParameters parameters) {
  const Request request(parameters);
  if (!can_access_hw() || !block_.processor_ || !block_.processor_->supports_scale(request.scale))
    return GXV_UNSUPPORTED;
  if (request.chunk == 0)
    bic_trace(BicTrace::kImportRequest, block_.state_, request.scale.word(), record.total,
              request.is_migration);
  if (!request.is_migration && block_.has_history_) return GXV_TOO_LATE;
  const auto kind = request.is_migration ? BicTransferKind::migration : BicTransferKind::history_import;
  const State required = request.is_migration ? State::kRunning : State::kAwaitHistory;
  const GXVStatus status = validate_xfer({.kind = kind,
                                          .chunk = request.chunk,
                                          .scale = request.scale,
                                          .total = record.total,
                                          .max_bytes = 4 * history_word_count(request.scale),
                                          .is_possible = block_.state_ == required})
                               .status;
  if (status != GXV_OK) return status;
  if (request.chunk == 0 && record.total)
    if (const GXVStatus allocated = iomem_alloc(history_, 4 * record.total); allocated != GXV_OK) {
      log_error("GXV BICS %s: buf alloc fail\n", "validate_xfer");
      return fail_transfer(allocated);
    }
  const u32 offset = request.chunk * Chunk::kWordCount;
  const auto words = std::span(record.words).first(std::min(Chunk::kWordCount, sequence_.total - offset));
  std::ranges::copy(words, history_.as<u32>().begin() + offset);
  if (!sequence_.is_last(request.chunk)) return GXV_OK;
  const GXVStatus available = on_history_data_available();
  return available == GXV_OK ? available : fail_transfer(available);
}

// Passes the received history to the burn-in processor. If the host has no history yet, it sends an empty one.
GXVStatus BicTransfers::on_history_data_available() {
  const u32 expected = bytes_to_words(block_.processor_->history_bytes(sequence_.scale));
  u32 count = sequence_.total;
  const bool is_import = sequence_.kind == BicTransferKind::history_import;
  const u32 saved = is_import && count > expected ? count - expected : 0;
  const bool has_vsh = block_.vsh_ && saved >= kVshRecordWordCount;
  if (saved == kScreenTimeWordCount ||
      (has_vsh && (saved == kVshRecordWordCount || saved == kVshRecordWordCount + kScreenTimeWordCount)))
    count = expected;
  if (count && count != expected) {
    log_error("%s: History is the wrong size. Got %d words, expected %d\n", __func__, count, expected);
    return GXV_INVALID;
  }
  if (is_import)
    restore_saved_data(saved ? std::span<const u32>(history_.as<u32>()).subspan(expected, saved)
                             : std::span<const u32>());
  bic_trace(BicTrace::kHistoryImportStart, block_.state_, sequence_.scale.x, sequence_.scale.y);
  const auto completion = make_gated_completion<&BicTransfers::on_history_imported>(*this);
  const State before = block_.state_;
  const bool had_history = std::exchange(block_.has_history_, true);
  block_.set_state(State::kHistoryImport);
  GXVStatus status = GXV_OK;
  if (sequence_.kind == BicTransferKind::migration)
    status = block_.processor_->rewrite_history(completion, history_);
  else if (!block_.processor_->init(completion, count ? &history_ : nullptr, sequence_.scale))
    status = GXV_ERROR;
  if (status != GXV_OK) {
    block_.has_history_ = had_history;
    block_.set_state(before);
  }
  return status;
}

void BicTransfers::on_history_imported(const BicResult& result) {
  bic_trace(BicTrace::kCompletion, block_.state_, result.status, static_cast<u32>(sequence_.kind));
  block_.set_state(State::kRunning);
  if (result.status != GXV_OK) log_error("GXV BICS init failed - LTH reset\n");
  if (sequence_.kind == BicTransferKind::migration)
    block_.pipe.publish("migrate_status", result.status == GXV_OK);
  end_transfer();
  if (block_.processor_->is_history_corrupt()) block_.pipe.publish("BICS_history_corrupt", 1);
}

}  // namespace GXV
