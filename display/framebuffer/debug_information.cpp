#include "display/framebuffer/debug_information.h"

#include "display/framebuffer/gexpo.h"
#include "display/library/log.h"
#include "display/library/trace.h"
#include "display/link/link.h"
#include "display/memory/memory.h"
#include "display/protocol/driver_calls.h"
#include "display/surfaces/displayed_data.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/page.h"
#include "kit/objects/serialize.h"

namespace {
using NamedValues = std::initializer_list<std::pair<const char*, u64>>;

void add_values(ZLKDictionary& to, NamedValues figures) {
  for (const auto& [name, value] : figures) to.setObject(name, ZLKNumber::withNumber(value));
}

constexpr const char* kLayerKeys[kSwapLayerCount] = {"layer0", "layer1", "layer2", "layer3"};

Ref<ZLKDictionary> describe_layer(const GXV::Layer& layer) {
  const auto description = ZLKDictionary::create();
  const auto &from = layer.source, &to = layer.destination;
  const auto coordinate = [](s32 value) { return static_cast<u32>(value); };
  add_values(*description, {{"src_buffer_Id", +layer.surface->id},
                            {"src_stride", +layer.surface->plane(0).bytes_per_row},
                            {"src_x", coordinate(from.x)},
                            {"src_y", coordinate(from.y)},
                            {"src_width", +from.width},
                            {"src_height", +from.height},
                            {"dst_x", coordinate(to.x)},
                            {"dst_y", coordinate(to.y)},
                            {"dst_width", +to.width},
                            {"dst_height", +to.height},
                            {"format", +layer.surface->format}});
  return description;
}
}  // namespace

namespace GXV {

Ref<ZLKDictionary> describe_displayed_layers(const DisplayedData& displayed) {
  const auto description = ZLKDictionary::create();
  for (u32 i = 0; i < kSwapLayerCount; ++i)
    if (const Layer& layer = displayed.layer(i); layer.surface)
      description->setObject(kLayerKeys[i], describe_layer(layer));
  return description;
}

Ref<ZLKDictionary> describe_swap(const SwapRequest& request) {
  const auto description = ZLKDictionary::create();
  for (u32 i = 0; i < kSwapLayerCount; ++i) {
    if (!request.layers[i].surface) continue;
    const auto layer = describe_layer(request.layers[i]);
    add_values(*layer, {{"rotation", request.layers[i].rotation}});
    description->setObject(kLayerKeys[i], layer);
  }
  const GXVSwap& swap = request.swap;
  add_values(*description,
             {{"enabled", +swap.enabled}, {"completed", +swap.completed}, {"swapId", +swap.swap_id}});
  return description;
}

Ref<ZLKArray> describe_queue(const SwapList& queue) {
  const auto description = ZLKArray::create();
  for (const SwapRequest& request : queue) description->setObject(describe_swap(request));
  return description;
}

Ref<ZLKDictionary> describe_history(const SwapHistory& history) {
  const auto swaps = ZLKArray::create();
  u64 registers = 0, programmed = 0;
  for (u32 age = 0; age < history.count(); ++age) {
    const SwapHistoryRecord& record = history[age];
    registers += record.written_registers;
    programmed += record.written_registers != 0;
    const auto layers = ZLKArray::create();
    for (const SwapHistoryRecord::Layer& layer : record.layers) {
      const auto description = ZLKDictionary::create();
      add_values(*description, {{"Last Swap Layer Surface ID", layer.surface_id},
                                {"Last Swap Layer Format", layer.format},
                                {"Last Swap Layer Width", layer.width},
                                {"Last Swap Layer Height", layer.height},
                                {"Last Swap Layer Allocation Size", layer.size},
                                {"Last Swap Intent", record.intent},
                                {"Last Swap Completion State", record.stage}});
      layers->setObject(description);
    }
    const auto swap = ZLKDictionary::create();
    add_values(*swap, {{"Last Swap Written Registers", record.written_registers}});
    swap->setObject("Last Swap Layers Array", layers);
    swaps->setObject(swap);
  }
  const auto description = ZLKDictionary::create();
  description->setObject("Last Swaps Array", swaps);
  add_values(*description, {{"Average Written Registers", programmed ? registers / programmed : 0}});
  return description;
}

}  // namespace GXV

// Sends the state of the framebuffer to the host. A worker thread serializes the state while the calling thread waits
// and possibly holds the gate. So the worker must not enter the gate, and must not call the host.
bool Gexpo::writeDebugInfo(u64 argument) {
  constexpr u64 kStack = 16384;
  constexpr u32 kPriority = 8;
  const TracedScope traced(TraceCode::debug_information_begin);
  const auto all = ZLKDictionary::create();
  std::unique_ptr<GXV::SwapHistory> history;
  const bool has_state = workloop.runAction([&] {
    if (!low_scheduler_)
      low_scheduler_ = UPAsynchronousScheduler::create("gxv_driver_low", kStack, kPriority);
    history = std::make_unique<GXV::SwapHistory>(history_);
    return add_swap_state(*all);
  });
  if (!has_state) {
    log_error("%s: failed to populate dictionary\n", __func__);
    return false;
  }
  auto output = ZLKSerialize::binarySerializer();
  bool is_written = false;
  const auto job = [&] { is_written = writeDebugInfoJob(*all, *history, output); };
  if (low_scheduler_->startThreadWithActionSync(job) != GXV_OK) return false;
  return !is_written || send_debug_information(argument, output.bytes());
}

bool Gexpo::writeDebugInfoJob(ZLKDictionary& all, const GXV::SwapHistory& history, ZLKSerialize& output) {
  const auto global = ZLKDictionary::create(), power = ZLKDictionary::create();
  add_values(*global, {{"width", width_}, {"height", height_}});
  all.setObject("Global", global);
  all.setObject("Last Swaps Dictionary", GXV::describe_history(history));
  power->setObject("GXV power info controller", zlk_boolean(power_.has_timings()));
  power->setObject("GXV power info panel", zlk_boolean(power_.has_timings() && power_.level()));
  all.setObject("GXV power info", power);
  return all.serialize(output);
}

bool Gexpo::add_swap_state(ZLKDictionary& to) const {
  if (is_stopping_ || !power_.is_enabled()) return false;
  to.setObject("Current Display", GXV::describe_displayed_layers(displayed_data()));
  if (presenter_.pending()) to.setObject("Pending Swap", GXV::describe_swap(*presenter_.pending()));
  if (!swap_queue_.is_empty()) to.setObject("Swap Queue", GXV::describe_queue(swap_queue_));
  if (const GXV::SwapList& started = swap_queue_.started(); !started.is_empty())
    to.setObject("Temp Queue", GXV::describe_queue(started));
  return true;
}

// Copies the debug information to memory that the host can read. The memory is kept for the next request if it is large
// enough. If another request arrives while the host still reads this memory, other memory is allocated for it.
bool Gexpo::send_debug_information(u64 argument, std::span<const std::byte> information) {
  constexpr u64 kPage = 4096;
  constexpr u32 kAlignment = 16384;
  const u64 size = round_up(information.size(), kPage);
  Ref<GXV::BufferDescriptor> buffer =
      workloop.runAction([this] { return std::exchange(debug_memory_, nullptr); });
  if (!buffer || buffer->length() < size)
    buffer = GXV::BufferDescriptor::withOptions(GXV::kReadWrite, size, kAlignment);
  if (!buffer || buffer->length() < size)
    return call_host(driver_calls::debug_information, argument, 0, 0, true);
  KSQMemoryMap& memory = buffer->map();
  std::ranges::copy(information, reinterpret_cast<std::byte*>(memory.data()));
  KSQ_cache_clean(memory.data(), information.size());
  const bool is_accepted = call_host(driver_calls::debug_information, argument, memory.address(),
                                     static_cast<u32>(information.size()), false);
  workloop.runAction([&] {
    if (!is_stopping_) std::swap(debug_memory_, buffer);
  });
  return is_accepted;
}
