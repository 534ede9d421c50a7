#include "display/blocks/subpixels/background.h"

#include "display/library/inflate.h"
#include "display/library/log.h"

namespace {
const char* name_of(u32 state) {
  constexpr const char* kNames[] = {"idle",       "get_data",  "decompress",    "done_decompress",
                                    "edt_parsed", "kwtc_comp", "done_kwtc_comp"};
  return state < std::size(kNames) ? kNames[state] : "???";
}
}  // namespace

void SPUCBackground::init(Completion completion) {
  completion_ = std::move(completion);
  worker_ = UPAsynchronousScheduler::create("gxv_spuc_async", 4096, 16);
}

void SPUCBackground::set_background_state(State state) {
  constexpr const char* kFunction = "set_background_state_gated";  // the name that is used in logs
  const u32 before = __atomic_exchange_n(&state_, u32{state}, __ATOMIC_ACQ_REL);
  if (state != before) log_error("GXV.SPUC_PROC %s(%s)\n", kFunction, name_of(state));
  if (state != kIdle && state <= before)
    log_error("GXV.SPUC_PROC %s, suspicious state transition %s => %s\n", kFunction, name_of(before),
              name_of(state));
  log_error("GXV.SPUC_PROC %s, state transition %s => %s\n", kFunction, name_of(before), name_of(state));
  if (state == kIdle) ignore(_ksq_thread_wakeup_all(&state_));
}

void SPUCBackground::start(SPUCDataset& dataset, std::vector<u8> compressed) {
  dataset_ = &dataset;
  compressed_ = std::move(compressed);
  set_background_state(kDecompressing);
  // The worker always has room for this action, because `start` is only called while no data set is being prepared.
  static_cast<void>(worker_->startThreadWithAction([this] { run(); }));
}

void SPUCBackground::wait_until_idle() {
  wait_until(&state_, [this] { return __atomic_load_n(&state_, __ATOMIC_ACQUIRE) <= kReadingData; });
}

void SPUCBackground::run() {
  const bool is_valid = build();
  set_background_state(kIdle);
  completion_(is_valid);
}

bool SPUCBackground::build() {
  const std::vector<u8> data = inflate(std::exchange(compressed_, {}), dataset_->data_size());
  if (data.empty()) {
    log_error("GXV.SPUC_PROC %s: decompression failed, %u bytes expected\n", __func__, dataset_->data_size());
    return false;
  }
  set_background_state(kDecompressed);
  set_background_state(kParsing);
  if (!dataset_->parse(data)) return false;
  set_background_state(kEncoding);
  dataset_->encode_planes(data);
  set_background_state(kEncoded);
  return true;
}
