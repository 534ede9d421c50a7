#include "host/session.h"

#include <algorithm>

#include "common/reader.h"
#include "host/describe.h"
#include "host/image/loader.h"
#include "host/text.h"
#include "kernel/protocol/image_information.h"
#include "kernel/protocol/system_endpoints.h"

namespace host {
namespace {
constexpr u64 kMemorySize = 256 << 20;

const char* stop_reason(u32 stop_code) {
  switch (stop_code) {
    case KSQ_STOP_MAIN_RETURNED: return "main returned";
    case KSQ_STOP_EXCEPTION: return "an exception that nobody handled";
    case KSQ_STOP_ABORT: return "an abort or a fatal log line";
    case KSQ_STOP_FATAL: return "a fatal error, or the host asked for it";
    default: return "unknown reason";
  }
}

// Functions that loop forever because the core can neither continue nor write a crash log.
constexpr struct {
  std::string_view function, meaning;
} kEndlessLoops[] = {
    {"handler_exception", "the stack of the interrupt handlers has overflowed"},
    {"_ksq_arch_vectors", "an interrupt or an abort struck a handler that cannot take it"},
    {"ksq_start_anywhere", "a fault before the first page tables were in use"},
    {"early_vectors", "a fault before the kernel had its vectors"},
};
}  // namespace

Session::Session(std::string_view name, soc::Chip& chip, u64 address)
    : image(name),
      chip(chip),
      memory(chip.core, chip.options.host_ram, kMemorySize),
      mailbox(chip.core, chip.host),
      management(mailbox[KSQ_EP_MANAGEMENT]),
      crash_logs(mailbox, memory),
      syslog(mailbox[KSQ_EP_SYSLOG], chip.core, memory),
      kdebug(mailbox[KSQ_EP_KDEBUG], memory),
      io_reports(mailbox[KSQ_EP_REPORT], memory),
      address_(address),
      stop_code_(variable("_ksq_stop_code", sizeof(u32))) {
  fill_patch_records();
  syslog.find_path = [this](const std::string& end) { return image.source_path(end); };
  chip.core.inspector.name_of = [this](u64 at) {
    const bool is_physical = at >= address_ && at - address_ < image.memory_size();
    return image.symbols.function_at(is_physical ? at - address_ + image.segment("__TEXT").address : at);
  };
}

Session::~Session() = default;

// Writes the image's patch records: where its hardware is and, if the image can use more memory than its own, where
// memory is available behind the image.
void Session::fill_patch_records() {
  const PatchRecords patches = image.patches();
  const u64 end = address_ + image.memory_size();
  const struct {
    u32 tag;
    u64 value;
  } records[] = {
      {kPatchWrapperAddress, chip.options.wrapper},
      {kPatchControlBlockAddress, chip.options.control_block},
      {'RHB1', (end + SharedMemory::kPageSize - 1) / SharedMemory::kPageSize * SharedMemory::kPageSize},
  };
  for (const auto& [tag, value] : records)
    if (patches.has(tag)) image.patches().set(tag, value);
}

void Session::start() {
  while (chip.host.receive()) {  // discard the last messages of the previous run
  }
  management.reset();
  load(image, chip.core, address_);
  chip.start(address_);
}

void Session::boot(soc::Time timeout) {
  start();
  if (run_until(is_up, timeout)) return;
  std::string text = "the image is not up after " + seconds(timeout) + " s\n";
  for (const auto& traffic : mailbox.transcript) text += to_text(traffic, protocols) + '\n';
  throw std::runtime_error(text + chip.core.inspector.describe());
}

bool Session::run_until(const std::function<bool()>& done, soc::Time timeout) {
  bool is_done = false;
  const auto is_over = [&] {
    if (stop_code()) return true;
    is_done = done && done();
    return is_done;
  };
  try {
    chip.core.run_for(timeout, is_over);
  } catch (const std::runtime_error& error) {
    if (const auto spin = describe_endless_loop(); !spin.empty()) throw ImageStopped(0, spin + error.what());
    throw;
  }
  if (stop_code()) {
    chip.core.run_for(2 * Mailbox::kLatency);  // the host still reads the image's last messages
    throw ImageStopped(stop_code(), describe_stop());
  }
  if (!is_done && is_in_endless_loop())
    throw ImageStopped(0, "the image crashed while it was writing a crash log\n" + describe_log());
  return is_done;
}

// Returns whether the core is stuck in the dead loop, which it enters if it crashes while it is writing a crash log.
bool Session::is_in_endless_loop() const {
  const auto is_in_dead_loop = [&] {
    return !chip.core.is_off() &&
           chip.core.inspector.name_of(chip.core.inspector.pc()).starts_with("_ksq_arch_dead_loop");
  };
  if (!is_in_dead_loop()) return false;
  // The core also enters the dead loop to power down, but is off soon afterwards.
  chip.core.run_for(soc::kMicrosecond);
  return is_in_dead_loop();
}

u64 Session::next(u32 endpoint, soc::Time timeout) {
  if (!run_until([&] { return mailbox[endpoint].has_message(); }, timeout))
    throw std::runtime_error("no message on " + endpoint_name(endpoint, protocols) + " within " +
                             seconds(timeout) + " s");
  return *mailbox[endpoint].receive();
}

const CrashLog* Session::request_crash_log() {
  const auto before = crash_logs.logs.size();
  crash_logs.request();
  return run_until([&] { return crash_logs.logs.size() > before; }) ? &crash_logs.logs.back() : nullptr;
}

bool Session::refresh_reports() {
  const u32 before = io_reports.refresh_count();
  io_reports.refresh();
  return run_until([&] { return io_reports.refresh_count() > before; });
}

std::optional<u32> Session::run_until_stopped(soc::Time timeout) {
  try {
    run_for(timeout);
    return std::nullopt;
  } catch (const ImageStopped& stopped) {
    return stopped.code;
  }
}

Buffer Session::variable(std::string_view symbol, u64 size) const {
  const auto linked = image.symbols.address(symbol);
  if (!linked) return {};
  const u64 place = address_ + *linked - image.segment("__TEXT").address;
  return {place, chip.core.memory_seen_by_core(place, size)};
}

u32 Session::stop_code() const {
  const Buffer now{stop_code_.address,
                   chip.core.memory_seen_by_core(stop_code_.address, stop_code_.bytes.size())};
  return now.bytes.empty() ? 0 : now.at<u32>();
}

// An image that stops before it has greeted its host cannot announce its crash log, so its memory is searched.
std::span<const std::byte> Session::written_crash_log() const {
  const auto whole = [](std::span<const std::byte> memory) {
    return memory.first(std::min<u64>(Reader(memory).read<CrashLogHeader>().length, memory.size()));
  };
  if (const auto& told = crash_logs.buffer().bytes; read_crash_log(told)) return whole(told);
  constexpr u64 kSmallestPage = 4096;  // the log begins on a page boundary
  for (auto memory = chip.ram; !memory.empty(); memory = memory.subspan(kSmallestPage))
    if (read_crash_log(memory)) return whole(memory);
  return {};
}

std::string Session::describe_stop() const {
  return print("the image stopped with code %u: %s\n", stop_code(), stop_reason(stop_code())) +
         describe_log();
}

std::string Session::describe_log() const {
  if (!crash_logs.logs.empty()) return to_text(crash_logs.logs.back(), image.symbols, protocols);
  if (const auto log = read_crash_log(written_crash_log())) return to_text(*log, image.symbols, protocols);
  return "it wrote no crash log\n" + chip.core.inspector.describe();
}

std::string Session::describe_endless_loop() const {
  auto& inspector = chip.core.inspector;
  const std::string place = inspector.name_of(inspector.pc());
  for (const auto& [function, meaning] : kEndlessLoops)
    if (place.starts_with(function)) return "the core spins: " + std::string(meaning) + '\n';
  return "";
}

}  // namespace host
