#include "display/service/boot_loader/interface.h"

#include "common/reader.h"
#include "common/writer.h"
#include "display/library/log.h"

namespace {
using Payload = std::span<const std::byte>;

// A function that reads the record of a request and writes the record of the answer.
template <typename In, typename Out>
using ExchangeOperation = GXVStatus (BootDisplay::*)(const In&, Out&);

// Describes how a request is checked and carried out.
struct Request {
  // Minimum size of the request and size of the answer, without their headers.
  std::size_t shortest = 0, answer = 0;
  const char* name = nullptr;  // for log messages
  bool (*is_complete)(Payload payload) = [](Payload) { return true; };
  GXVStatus (*perform)(BootDisplay& display, Payload payload, Writer& answer);
};

template <auto operation, typename In>
GXVStatus handle_set_request(BootDisplay& display, Payload payload, Writer&) {
  return (display.*operation)(Reader(payload).read<In>());
}
template <auto operation, typename In, typename Out>
GXVStatus handle_exchange_request(BootDisplay& display, Payload payload, Writer& answer) {
  Out out{};
  const GXVStatus status = (display.*operation)(Reader(payload).read<In>(), out);
  answer.write(out);
  return status;
}
template <auto operation, typename Out>
GXVStatus handle_get_request(BootDisplay& display, Payload, Writer& answer) {
  Out out{};
  const GXVStatus status = (display.*operation)(out);
  answer.write(out);
  return status;
}

template <auto operation, typename In>
constexpr Request request(GXVStatus (BootDisplay::*)(const In&), const char* name) {
  return {.shortest = sizeof(In), .name = name, .perform = handle_set_request<operation, In>};
}
template <auto operation, typename In, typename Out>
constexpr Request request(ExchangeOperation<In, Out>, const char* name) {
  return {.shortest = sizeof(In),
          .answer = sizeof(Out),
          .name = name,
          .perform = handle_exchange_request<operation, In, Out>};
}
template <auto operation, typename Out>
constexpr Request request(GXVStatus (BootDisplay::*)(Out&), const char* name) {
  return {.answer = sizeof(Out), .name = name, .perform = handle_get_request<operation, Out>};
}
template <auto operation>
constexpr Request request(const char* name = nullptr) {
  return request<operation>(operation, name);
}

template <auto modes>
GXVStatus handle_mode_list(BootDisplay& display, Payload, Writer& answer) {
  const auto list = display.get_mode_lists().*modes;
  answer.write(static_cast<u32>(list.size()));
  for (const auto& mode : list) answer.write(mode);
  return list.empty() ? GXV_NOT_READY : GXV_OK;
}

// --- Records of the pipe's blocks ------------------------------------------------------------------------------------
template <auto operation>
GXVStatus handle_pipe_block_request(BootDisplay& display, Payload payload, Writer&) {
  Reader reader(payload);
  const auto block = reader.read<BootPipeBlockHeader>();
  const Payload record = reader.read_bytes(block.length);
  if (reader.failed() || block.parameter_count > block.parameters.size()) return GXV_INVALID;
  const std::span parameters(block.parameters.data(), block.parameter_count);
  return (display.framebuffer().pipe().block_data.*operation)(
      block.type, parameters, {reinterpret_cast<const u8*>(record.data()), record.size()});
}
GXVStatus get_pipe_block(BootDisplay& display, Payload payload, Writer& answer) {
  const auto block = Reader(payload).read<BootPipeBlockHeader>();
  BootPipeBlockHeader head{};
  head.type = block.type;
  Writer record(answer.free_space());
  record.skip(sizeof head);
  const bool has_space =
      block.length <= record.remaining() && block.parameter_count <= block.parameters.size();
  GXVStatus status = GXV_INVALID;
  if (has_space)
    status = display.framebuffer().pipe().block_data.get_block_data(
        block.type, {block.parameters.data(), block.parameter_count},
        record.free_space().first(block.length));
  if (status == GXV_OK) {
    head.length = block.length;
    head.flags = block.flags;
  }
  answer.write(head);
  if (status == GXV_OK) answer.skip(block.length);
  return status;
}

bool contains_all_resources(Payload payload) {
  Reader reader(payload);
  const u32 count = reader.read<u32>();
  if (reader.remaining() / sizeof(BootMemoryResource) >= count) return true;
  const std::size_t headers = sizeof(BootRequestHeader) + sizeof count;
  log_error("%s: Bad Size! inSize %zu expectedSize %zu\n", "setResourceRequest", headers + reader.remaining(),
            headers + count * sizeof(BootMemoryResource));
  return false;
}
GXVStatus set_memory_resources(BootDisplay& display, Payload payload, Writer&) {
  Reader reader(payload);
  for (u32 count = reader.read<u32>(); count; --count)
    display.save_resource(reader.read<BootMemoryResource>());
  return GXV_OK;
}

constexpr Request kRequests[kBootRequestCount] = {
    {.shortest = 4,
     .name = "setResourceRequest",
     .is_complete = contains_all_resources,
     .perform = set_memory_resources},
    request<&BootDisplay::surface_set>("setSurfaceRequest"),
    request<&BootDisplay::display_power_set>("setPowerRequest"),
    request<&BootDisplay::display_detect>(),
    {.answer = 4, .name = "getTimingModesRequest", .perform = handle_mode_list<&BootModeLists::timings>},
    {.answer = 4, .name = "getColorModesRequest", .perform = handle_mode_list<&BootModeLists::colours>},
    request<&BootDisplay::mode_set>("setModeRequest"),
    request<&BootDisplay::brightness_set>(),
    request<&BootDisplay::pyx_bcon_regs_rw>("rwBCONRegsRequest!"),
    request<&BootDisplay::pyx_parameter_set>("setParameterRequest"),
    request<&BootDisplay::pyx_matrix_set>("setMatrixRequest"),
    request<&BootDisplay::pyx_property_set>("setPropertyRequest"),
    request<&BootDisplay::pyx_property_get>("getPropertyRequest!"),
    {.shortest = sizeof(BootPipeBlockHeader),
     .name = "setBlockRequest",
     .perform = handle_pipe_block_request<&GXV::GXVBlockManager::set_block_data>},
    {.shortest = sizeof(BootPipeBlockHeader),
     .answer = sizeof(BootPipeBlockHeader),
     .name = "getBlockRequest!",
     .perform = get_pipe_block},
    request<&BootDisplay::pyx_swap_begin_set>(),
    request<&BootDisplay::pyx_swap_layer_set>(),
    request<&BootDisplay::pyx_swap_timestamp_set>(),
    request<&BootDisplay::pyx_swap_end_set>(),
    request<&BootDisplay::pyx_swap_wait_set>(),
    request<&BootDisplay::brightness_config_set>(),
    request<&BootDisplay::pyx_named_property_set>(),
    request<&BootDisplay::pyx_named_property_get>(),
    {.shortest = sizeof(BootPipeBlockHeader),
     .name = "getBufBlockRequest",
     .perform = handle_pipe_block_request<&GXV::GXVBlockManager::get_block_buffer>},
};
}  // namespace

namespace {
PYXIgnixInterface* running = nullptr;
}
void PYXIgnixInterface::start() { running = new PYXIgnixInterface(UnifiedPipeline::instance()); }
PYXIgnixInterface* PYXIgnixInterface::instance() { return running; }

bool PYXIgnixInterface::request_may_block(std::span<const std::byte> request) {
  return Reader(request).read<BootRequestHeader>().type == kBootWaitForSwap;
}

IoStatus PYXIgnixInterface::dispatch(std::span<const std::byte> request, std::span<u8> response,
                                     std::size_t& length) {
  length = 0;
  Reader reader(request);
  const auto header = reader.read<BootRequestHeader>();
  if (reader.failed()) return IoStatus::bad_argument;
  if (header.type >= kBootRequestCount) return IoStatus::error;
  const auto& [shortest, answer_size, name, is_complete, perform] = kRequests[header.type];
  const bool has_space = !answer_size || response.size() >= sizeof(BootResponseHeader) + answer_size;
  if (reader.remaining() < shortest || (shortest && header.length > request.size()) || !has_space)
    return IoStatus::bad_argument;
  const Payload payload = request.subspan(sizeof header);
  if (!is_complete(payload)) return IoStatus::bad_argument;
  if (name) log_error("%s\n", name);

  Writer answer(response);
  if (answer_size) answer.skip(sizeof(BootResponseHeader));
  const GXVStatus status =
      display_.framebuffer().workloop.runAction([&] { return perform(display_, payload, answer); });
  if (!answer.fits()) return IoStatus::bad_argument;
  length = answer.used();
  if (answer_size) Writer(response).write(BootResponseHeader{header.type, static_cast<u32>(length)});
  return status == GXV_OK ? IoStatus::ok : IoStatus::error;
}
