/*
 * Drives the DMA shims through one mailbox endpoint. A request is sent, and the session runs until
 * a message other than a completion arrives, which counts as the answer; completions may come in
 * between and go to their stream. Larger data passes through shared memory, so set_up() must run
 * before a stream is configured or filled: streams write their records into the segment list and
 * send only a unit number. A buffer holds its tag and units from enqueue() until its completion.
 */
#include "host/shim_driver.h"

#include <cstring>

#include "dmashim/device_types.h"

namespace host {
namespace {

constexpr u64 kPage = 4096;

const char* explain(u32 error) {
  switch (error) {
    case kUnknownEndpoint: return "there is no such endpoint";
    case kUnsupported: return "the endpoint does not know the request";
    case kBadParameter: return "bad parameter";
    case kNoTag: return "a buffer needs a tag";
    case kWrongState: return "not in this state";
    case kNoFreeBuffer: return "no buffer is free";
    case kNoSegmentList: return "there is no segment list";
    default: return "refused";
  }
}

}  // namespace

ShimRefusal::ShimRefusal(u32 error, u32 data)
    : std::runtime_error(explain(error)), error(error), data(data) {}

ShimDriver::ShimDriver(Session& session) : session(session) {
  session.mailbox[kShimMailboxEndpoint].on_message([this](u64 word) { receive(HostMessage{word}); });
}

void ShimDriver::receive(HostMessage message) {
  // Completions arrive unasked. They must not fill `answer_`, or request() would take one for the
  // reply it waits for.
  if (message.opcode == kComplete)
    endpoint(message.endpoint).complete(message);
  else
    answer_.emplace(message);
}

std::optional<HostMessage> ShimDriver::request(HostMessage message, soc::Time patience) {
  // An earlier answer would end the wait at once. Answers are not matched to requests, so only one
  // request may be outstanding.
  answer_.reset();
  session.mailbox[kShimMailboxEndpoint].send(message.word);
  session.run_until([this] { return answer_.has_value(); }, patience);
  return answer_;
}

// Turns both failures into exceptions: silence for a second, and an error answer, whose parameter
// holds the error code.
HostMessage ShimDriver::ask(HostMessage message) {
  const auto answer = request(message, soc::kSecond);
  if (!answer) throw std::runtime_error("the firmware does not answer");
  if (answer->opcode == kError) throw ShimRefusal(answer->parameter, static_cast<u32>(answer->data));
  return *answer;
}

HostMessage ShimDriver::ask(u32 endpoint, u32 opcode, u32 data, u32 tag, u32 parameter) {
  HostMessage message;
  message.endpoint = endpoint;
  message.opcode = opcode;
  message.data = data;
  message.tag = tag;
  message.parameter = parameter;
  return ask(message);
}

void ShimDriver::set_parameter(u32 parameter, u32 value, u32 endpoint) {
  ask(endpoint, kSetParameter, value, 0, parameter);
}

// Describes a buffer by two consecutive parameters: its page number, then a count, which is in
// bytes, units or slots depending on the parameter. The address must be a multiple of 4096, since
// the division drops the rest: 0x10004000 becomes page 0x10004.
void ShimDriver::set(u32 page_parameter, const Buffer& memory, u32 count, u32 endpoint) {
  set_parameter(page_parameter, static_cast<u32>(memory.address / kPage), endpoint);
  set_parameter(page_parameter + 1, count, endpoint);
}

u32 ShimDriver::version() { return static_cast<u32>(ask(kControlEndpoint, kGetValue).data); }

ShimDriver::Shims ShimDriver::describe(std::initializer_list<std::pair<DeviceType, u32>> devices) {
  using Board = soc::ShimBoard;
  Shims shims{};
  for (u32 i = 0; i < kShims; ++i) {
    const auto lines = Board::lines(i);
    // Always-on shims are placed by the map of register windows.
    shims.shims[i] = {Board::is_always_on(i) ? 0 : Board::address(i),
                      soc::Shim::kSize,
                      lines.unavailable,
                      lines.timeout,
                      lines.service,
                      Board::kFifoMemory};
  }
  shims.windows[kPowerManagerWindow] = {Board::kAlwaysOnPower, Board::kPlainSize};
  shims.windows[kShim4Window] = {Board::address(4), soc::Shim::kSize};
  shims.windows[kShim3Window] = {Board::address(3), soc::Shim::kSize};
  shims.windows[kFabricWindow] = {Board::kFabric, Board::kPlainSize};
  // Holds the next free channel of each shim. Devices on one shim get consecutive channels in the
  // order of the list: counts of 2 and 3 give the first channels 0 and 2.
  u32 channels[kShims]{};
  for (const auto& [type, count] : devices) {
    u32& next = channels[kDevices[type].shim];
    shims.devices[type] = {count, next};
    next += count;
  }
  return shims;
}

void ShimDriver::set_up(const Shims& shims) {
  // The record is complete in memory before the parameter tells the firmware where it is. The
  // block stays allocated.
  const auto hand_over = [this]<typename Record>(u32 page_parameter, const Record& record) {
    const Buffer memory = session.memory.allocate(sizeof record);
    std::memcpy(memory.bytes.data(), &record, sizeof record);
    set(page_parameter, memory, sizeof record);
  };
  dump_ = session.memory.allocate(64 << 10);
  set(kDumpTextPage, dump_, static_cast<u32>(dump_.bytes.size()));
  hand_over(kMmioMapPage, shims.windows);
  hand_over(kShimSetupPage, shims.shims);
  hand_over(kDeviceSetupPage, shims.devices);
  segments_ = session.memory.allocate(u64{kSegmentUnits} * kSegmentUnit);
  set(kSegmentListPage, segments_, kSegmentUnits);
  responses_ = session.memory.allocate(kResponseSlots * sizeof(BufferTimes));
  set(kResponsePage, responses_, kResponseSlots);
  statistics_ = session.memory.allocate(sizeof(ShimStatistics));
  set(kStatisticsPage, statistics_, sizeof(ShimStatistics), kPerfEndpoint);
}

ShimStatistics ShimDriver::statistics() {
  // Relies on the firmware writing the record before it answers, because the copy is taken right
  // afterwards.
  ask(kPerfEndpoint, kWriteStatistics);
  return statistics_.at<ShimStatistics>();
}
void ShimDriver::reset_statistics() { ask(kPerfEndpoint, kResetStatistics); }

// Skips the first 4 bytes, then reads up to a zero byte or the end of the block, so a text that
// fills the block needs no terminator. Needs the block from set_up().
std::string ShimDriver::dump_text() const {
  constexpr std::size_t kStart = 4;
  const auto* const text = reinterpret_cast<const char*>(dump_.bytes.data());
  return {text + kStart, strnlen(text + kStart, dump_.bytes.size() - kStart)};
}

// Units of the segment list; records of one size take each other's place.
u32 ShimDriver::take_units(u32 count) {
  // Returned runs of units are kept by length and serve only requests of that length, so runs are
  // never split or joined. Fresh units are taken only if no such run is left.
  auto& free = free_units_[count];
  u32 first = next_unit_;
  if (!free.empty()) {
    first = free.extract(free.begin()).value();
  } else {
    // Checked before the counter advances, so that a refused request does not use up units.
    if (next_unit_ + count > kSegmentUnits) throw std::runtime_error("the segment list is full");
    next_unit_ += count;
  }
  // Keeps the length, since a run is given back by its first unit alone.
  used_units_[first] = count;
  return first;
}

void ShimStream::configure(const FifoConfiguration& configuration) {
  // The stream keeps this run of units, and later configurations overwrite it in place.
  if (!configuration_unit_) configuration_unit_ = driver_.take_units(FifoConfiguration::kUnits);
  std::memcpy(&driver_.segments_.bytes[*configuration_unit_ * kSegmentUnit], &configuration,
              sizeof configuration);
  driver_.ask(index, kConfigure, *configuration_unit_);
}

u32 ShimStream::free_tag() const {
  // A tag is free again once its buffer is complete, even if nobody has looked at the completion
  // yet.
  for (u32 tag = 1; tag <= kTags; ++tag)
    if (!open_.contains(tag)) return tag;
  throw std::runtime_error("every tag is in use");
}

u32 ShimStream::enqueue(const ShimBuffer& buffer, bool accept_again) {
  const u32 pages = static_cast<u32>(buffer.stretches.size());
  // The descriptor and its page entries form one run, in which each entry counts as one unit: 3
  // stretches need BufferDescriptor::kUnits + 3 units.
  const u32 unit = driver_.take_units(BufferDescriptor::kUnits + pages);
  std::byte* const to = &driver_.segments_.bytes[u64{unit} * kSegmentUnit];
  BufferDescriptor descriptor{};
  descriptor.page_count = pages;
  std::memcpy(to, &descriptor, sizeof descriptor);
  for (u32 i = 0; i < pages; ++i) {
    const PageEntry page{buffer.stretches[i].address, buffer.stretches[i].length};
    std::memcpy(to + sizeof descriptor + i * sizeof page, &page, sizeof page);
  }

  const u32 tag = free_tag();
  HostMessage message;
  message.endpoint = index;
  message.opcode = kEnqueue;
  message.tag = tag;
  message.data = unit;
  message.repeat = buffer.repeat;
  message.accept_again = accept_again;
  // A reused tag may still have the completion of its previous buffer, which wait() could take for
  // the new one.
  completions_.erase(tag);
  // Recorded before the request is sent, because the completion may arrive while ask() still
  // waits, and complete() then has to find the units.
  open_[tag] = unit;
  try {
    driver_.ask(message);
  } catch (const ShimRefusal&) {
    // A refused buffer is not in the firmware's hands, so its tag and units are free again. If the
    // firmware stays silent, that is unknown, and both remain taken.
    open_.erase(tag);
    driver_.give_units_back(unit);
    throw;
  }
  return tag;
}

void ShimStream::complete(HostMessage message) {
  // A completion with any other parameter belongs to no buffer and marks the stream as stopped;
  // stop() waits for it.
  if (message.parameter != kBufferComplete) {
    stopped_ = true;
    return;
  }
  const u32 tag = static_cast<u32>(message.tag);
  // Copied while the tag is still open, since the next buffer with this tag uses the same response
  // slot.
  const BufferTimes times =
      driver_.responses_.at<BufferTimes>(response_slot_index(index, tag) * sizeof(BufferTimes));
  completions_[tag] = {static_cast<u32>(message.data), times};
  // A tag that is no longer open yields nothing here, so units are not given back twice.
  if (const auto buffer = open_.extract(tag)) driver_.give_units_back(buffer.mapped());
}

// The result refers to the stream's own record, which enqueue() erases when it reuses the tag.
const ShimCompletion& ShimStream::wait(u32 tag, soc::Time patience) {
  if (!driver_.session.run_until([&] { return is_complete(tag); }, patience))
    throw std::runtime_error("the buffer is not completed");
  return completions_.at(tag);
}

ShimStream::Position ShimStream::query() {
  const HostMessage answer = driver_.ask(index, kQuery);
  return {static_cast<u32>(answer.parameter), static_cast<u32>(answer.data)};
}
void ShimStream::pause() { driver_.ask(index, kPause); }
void ShimStream::resume() { driver_.ask(index, kResume); }

std::map<u32, ShimCompletion> ShimStream::stop() {
  // Cleared before the request, since the message that sets it may arrive before ask() returns.
  stopped_ = false;
  // A copy, because complete() removes the tags from `open_` during the wait.
  const auto waiting = open_;
  driver_.ask(index, kStop);
  // If buffers were waiting, their completions show that the stream has stopped. If none were,
  // only the stop message can show it.
  if (!driver_.session.run_until([&] { return open_.empty() && (stopped_ || !waiting.empty()); }))
    throw std::runtime_error("the stream does not stop");
  std::map<u32, ShimCompletion> became;
  for (const auto& [tag, unit] : waiting) became[tag] = completions_.at(tag);
  return became;
}

}  // namespace host
