// An image on a chip with its host: loads the image, starts it and implements the host's side of all kernel protocols.
//
//   soc::Chip chip;
//   host::Session session("minimal", chip);
//   session.boot();
//   session.syslog.lines ...
//   session.management.request_power(KSQ_POWER_SLEEP_UNREACHABLE);
//   session.run_until([&] { return session.management.power() == KSQ_POWER_SLEEP_UNREACHABLE; });
//
// An image that greets its host in another way needs a driver for that, and an `is_up` that asks this driver:
//
//   Scratchpad greeting(session);
//   session.is_up = [&] { return greeting.is_over(); };
#pragma once
#include "host/crashlog_endpoint.h"
#include "host/describe.h"
#include "host/image/image.h"
#include "host/ioreport.h"
#include "host/kdebug.h"
#include "host/management.h"
#include "host/statement.h"
#include "host/syslog.h"
#include "soc/chip.h"

namespace host {

// Thrown by functions that run the image, if it stops or hangs. To start the image again after that, create a new
// host::Machine.
class ImageStopped : public std::runtime_error {
 public:
  ImageStopped(u32 code, const std::string& description) : std::runtime_error(description), code(code) {}
  const u32 code;  // KSQ_stop_code, or 0 if the core hangs without one
};

class Session {
 public:
  Session(std::string_view image, soc::Chip& chip, u64 address = chip::kRamAddress);
  Session(const Session&) = delete;
  ~Session();

  Image image;  // its patch records may be changed before the start
  soc::Chip& chip;
  SharedMemory memory;
  Mailbox mailbox;

  ManagementProtocol management;
  CrashLogEndpoint crash_logs;
  Syslog syslog;
  Kdebug kdebug;
  IoReports io_reports;

  std::function<bool()> is_up = [this] { return management.is_up(); };
  // Explain the messages of each endpoint in transcripts. Drivers add the protocols of their image's own endpoints.
  ProtocolDescriptions protocols = kKernelProtocols;

  // Receives a description of every packet and call, for transcripts.
  std::function<void(const TranscriptEntry&)> on_statement;

  // Loads and starts the image. May be called again only if the image has no driver of its own: most drivers keep their
  // state and would use the channels of the previous start.
  void start();
  // Starts the image and runs until it is up; throws if it does not come up.
  void boot(soc::Time timeout = soc::kSecond);

  // Runs until `done` returns true, but not longer than `timeout`. Returns whether `done` has ended the run.
  bool run_until(const std::function<bool()>& done, soc::Time timeout = soc::kSecond);
  void run_for(soc::Time duration) { run_until({}, duration); }
  // Returns the next word from an application's endpoint.
  u64 next(u32 endpoint, soc::Time timeout = soc::kSecond);

  // Request the log or the reports and wait for them. Return null or false if the image does not answer.
  const CrashLog* request_crash_log();
  [[nodiscard]] bool refresh_reports();

  // Returns a variable of the image by its symbol; without bytes if there is no such symbol.
  Buffer variable(std::string_view symbol, u64 size) const;

  // For tests in which the image should stop: returns its stop code, or nothing if it still runs after `timeout`.
  std::optional<u32> run_until_stopped(soc::Time timeout = soc::kSecond);

  u32 stop_code() const;              // 0 while the image runs
  std::string describe_stop() const;  // includes the crash log
  // Returns the last crash log as written to memory, even if the image could not announce it. Empty if there is none.
  std::span<const std::byte> written_crash_log() const;

 private:
  void fill_patch_records();
  bool is_in_endless_loop() const;
  std::string describe_endless_loop() const;  // empty if the core does not spin
  std::string describe_log() const;

  u64 address_;
  Buffer stop_code_;
};

}  // namespace host
