#include "host/dmashim/driver.h"

#include <cstring>

#include "dmashim/device_types.h"
#include "host/text.h"

namespace host {
namespace {

constexpr u64 kPageSize = 4096;

const char* error_text(u32 error) {
  switch (error) {
    case kUnknownEndpoint: return "there is no such endpoint";
    case kUnsupported: return "the endpoint does not support the request";
    case kBadParameter: return "the request has an invalid parameter";
    case kMissingTag: return "a buffer needs a tag";
    case kWrongState: return "the endpoint's state does not allow the request";
    case kNoFreeBuffer: return "the endpoint has no free buffer";
    case kNoSegmentList: return "the endpoint has no segment list";
    default: return "the firmware refuses the request";
  }
}

const char* opcode_text(u32 opcode) {
  switch (opcode) {
    case kPing: return "are you there?";
    case kGetValue: return "value";
    case kSetParameter: return "set parameter";
    case kConfigure: return "configure the FIFO";
    case kEnqueue: return "take a buffer";
    case kQuery: return "where are you?";
    case kStop: return "stop";
    case kPause: return "pause";
    case kResume: return "go on";
    case kResetStatistics: return "reset the statistics";
    case kWriteStatistics: return "write the statistics";
    case kAcknowledge: return "done";
    case kError: return "refused";
    case kValueReply: return "value";
    case kComplete: return "complete";
    case kBufferPositionReply: return "position";
    default: return "unknown";
  }
}

std::string describe_message(bool, u64 word) {
  const HostMessage message{word};
  const u32 endpoint = message.endpoint, tag = message.tag, parameter = message.parameter,
            data = message.data;
  return print("%u: %s, tag %u, parameter %u, %#x", endpoint, opcode_text(message.opcode), tag, parameter,
               data);
}

}  // namespace

ShimError::ShimError(u32 error, u32 data)
    : std::runtime_error(print("%s (error %u, data %#x)", error_text(error), error, data)),
      error(error),
      data(data) {}

ShimDriver::ShimDriver(Session& session) : session(session) {
  session.mailbox[kShimMailboxEndpoint].on_message([this](u64 word) { receive(HostMessage{word}); });
  session.protocols[kShimMailboxEndpoint] = {"fennix_msg", describe_message};
}

void ShimDriver::receive(HostMessage message) {
  if (message.opcode == kComplete)
    endpoint(message.endpoint).complete(message);
  else
    answer_.emplace(message);
}

std::optional<HostMessage> ShimDriver::request(HostMessage message, soc::Time timeout) {
  answer_.reset();
  session.mailbox[kShimMailboxEndpoint].send(message.word);
  session.run_until([this] { return answer_.has_value(); }, timeout);
  return answer_;
}

HostMessage ShimDriver::execute(HostMessage message) {
  const auto answer = request(message, soc::kSecond);
  if (!answer)
    throw std::runtime_error(
        print("the firmware does not answer the request \"%s\" to endpoint %u within a second",
              opcode_text(message.opcode), static_cast<u32>(message.endpoint)));
  if (answer->opcode == kError) throw ShimError(answer->parameter, answer->data);
  return *answer;
}

void ShimDriver::set_parameter(u32 parameter, u32 value, u32 endpoint) {
  execute(host_message(endpoint, 0, kSetParameter, parameter, value));
}

void ShimDriver::set(u32 page_parameter, const Buffer& memory, u32 count, u32 endpoint) {
  set_parameter(page_parameter, static_cast<u32>(memory.address / kPageSize), endpoint);
  set_parameter(page_parameter + 1, count, endpoint);
}

u32 ShimDriver::version() { return execute(host_message(kControlEndpoint, 0, kGetValue)).data; }

ShimDriver::Configuration ShimDriver::create_configuration(
    std::initializer_list<std::pair<DeviceType, u32>> devices) {
  using Board = soc::ShimBoard;
  Configuration shims{};
  for (u32 i = 0; i < kShimCount; ++i) {
    const auto lines = Board::interrupt_lines(i);
    // The host sends the addresses of always-on shims in `windows` instead (see below).
    shims.shims[i] = {Board::is_always_on(i) ? 0 : Board::address(i),
                      soc::Shim::kRegisterWindowSize,
                      lines.unavailable,
                      lines.timeout,
                      lines.service,
                      soc::Shim::kFifoMemorySize};
  }
  shims.windows[kPowerManagerWindow] = {Board::kAlwaysOnPowerAddress, Board::kBlockSize};
  shims.windows[kShim4Window] = {Board::address(4), soc::Shim::kRegisterWindowSize};
  shims.windows[kShim3Window] = {Board::address(3), soc::Shim::kRegisterWindowSize};
  shims.windows[kFabricWindow] = {Board::kFabricAddress, Board::kBlockSize};
  u32 channels[kShimCount]{};
  for (const auto& [type, count] : devices) {
    u32& next = channels[kDevices[type].shim];
    shims.devices[type] = {count, next};
    next += count;
  }
  return shims;
}

void ShimDriver::send_configuration(const Configuration& shims) {
  const auto hand_over = [this]<typename Record>(u32 page_parameter, const Record& record) {
    const Buffer memory = session.memory.allocate(sizeof record);
    std::memcpy(memory.bytes.data(), &record, sizeof record);
    set(page_parameter, memory, sizeof record);
  };
  hand_over(kMmioMapPage, shims.windows);
  hand_over(kShimSetupPage, shims.shims);
  hand_over(kDeviceSetupPage, shims.devices);
}

void ShimDriver::share_memory() {
  // The firmware writes its dump text to this buffer when it writes a crash log.
  const Buffer dump_text = session.memory.allocate(32 << 10);
  set(kDumpTextPage, dump_text, static_cast<u32>(dump_text.bytes.size()));
  segments_ = session.memory.allocate(u64{kSegmentListUnitCapacity} * kSegmentUnitSize);
  set(kSegmentListPage, segments_, kSegmentListUnitCapacity);
  responses_ = session.memory.allocate(kResponseSlotCount * sizeof(BufferTimestamps));
  set(kResponsePage, responses_, kResponseSlotCount);
  statistics_ = session.memory.allocate(sizeof(ShimStatistics));
  set(kStatisticsPage, statistics_, sizeof(ShimStatistics), kPerfEndpoint);
}

ShimStatistics ShimDriver::statistics() {
  execute(host_message(kPerfEndpoint, 0, kWriteStatistics));
  return statistics_.at<ShimStatistics>();
}
void ShimDriver::reset_statistics() { execute(host_message(kPerfEndpoint, 0, kResetStatistics)); }

u32 ShimDriver::allocate_segment_list_units(u32 count) {
  u32 free = 0;
  for (const auto& [first, length] : used_units_) {
    if (first - free >= count) break;
    free = first + length;
  }
  if (free + count > kSegmentListUnitCapacity)
    throw std::runtime_error(print("the segment list has no room for %u more entries in a row", count));
  used_units_[free] = count;
  return free;
}

void ShimStream::configure(const FifoConfiguration& configuration) {
  if (!configuration_unit_)
    configuration_unit_ = driver_.allocate_segment_list_units(FifoConfiguration::kSizeInUnits);
  std::memcpy(&driver_.segments_.bytes[*configuration_unit_ * kSegmentUnitSize], &configuration,
              sizeof configuration);
  driver_.execute(host_message(index, 0, kConfigure, 0, *configuration_unit_));
}

u32 ShimStream::choose_tag() {
  for (u32 i = 0; i < kMaxTag; ++i) {
    last_tag_ = last_tag_ % kMaxTag + 1;
    if (!open_.contains(last_tag_)) return last_tag_;
  }
  throw std::runtime_error(print("all %u tags of stream %u are in use", u32{kMaxTag}, index));
}

u32 ShimStream::enqueue(const ShimBuffer& buffer, bool accept_again) {
  const u32 pages = static_cast<u32>(buffer.ranges.size());
  const u32 unit = driver_.allocate_segment_list_units(BufferDescriptor::kSizeInUnits + pages);
  std::byte* const to = &driver_.segments_.bytes[u64{unit} * kSegmentUnitSize];
  BufferDescriptor descriptor{};
  descriptor.page_count = pages;
  std::memcpy(to, &descriptor, sizeof descriptor);
  for (u32 i = 0; i < pages; ++i) {
    const PageEntry page{buffer.ranges[i].address, buffer.ranges[i].length};
    std::memcpy(to + sizeof descriptor + i * sizeof page, &page, sizeof page);
  }

  const u32 tag = choose_tag();
  HostMessage message = host_message(index, tag, kEnqueue, 0, unit);
  message.repeat = buffer.repeat;
  message.accept_again = accept_again;
  completions_.erase(tag);
  open_[tag] = unit;
  try {
    driver_.execute(message);
  } catch (const ShimError&) {
    open_.erase(tag);
    driver_.release_segment_list_units(unit);
    throw;
  }
  return tag;
}

void ShimStream::complete(HostMessage message) {
  if (message.parameter != kBufferCompleteParameter) {
    stopped_ = true;
    return;
  }
  const u32 tag = message.tag;
  const Buffer& responses = driver_.responses_;
  const u64 slot = response_slot_index(index, tag) * sizeof(BufferTimestamps);
  const BufferTimestamps times =
      responses.bytes.empty() ? BufferTimestamps{} : responses.at<BufferTimestamps>(slot);
  completions_[tag] = {static_cast<u32>(message.data), times};
  if (const auto buffer = open_.extract(tag)) driver_.release_segment_list_units(buffer.mapped());
}

const ShimCompletion& ShimStream::wait(u32 tag, soc::Time timeout) {
  if (!driver_.session.run_until([&] { return is_complete(tag); }, timeout))
    throw std::runtime_error(print("stream %u does not complete the buffer with tag %u within %s s", index,
                                   tag, seconds(timeout).c_str()));
  return completions_.at(tag);
}

ShimStream::Progress ShimStream::query_progress() {
  const HostMessage answer = driver_.execute(host_message(index, 0, kQuery));
  return {static_cast<u32>(answer.parameter), static_cast<u32>(answer.data)};
}
void ShimStream::pause() { driver_.execute(host_message(index, 0, kPause)); }
void ShimStream::resume() { driver_.execute(host_message(index, 0, kResume)); }

std::map<u32, ShimCompletion> ShimStream::stop() {
  stopped_ = false;
  const auto waiting = open_;
  driver_.execute(host_message(index, 0, kStop));
  if (!driver_.session.run_until([&] { return open_.empty() && (stopped_ || !waiting.empty()); }))
    throw std::runtime_error(print("stream %u does not stop within a second", index));
  std::map<u32, ShimCompletion> became;
  for (const auto& [tag, unit] : waiting) became[tag] = completions_.at(tag);
  return became;
}

}  // namespace host
