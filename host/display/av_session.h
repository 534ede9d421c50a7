// Access of the host's driver to a service of a display's link. The driver sends a record of fields, and the service
// returns the record with the answer in it.
//
//   host::AvSession power(machine.sessions(37), "pyxav-power-zorc");
//   power.command(0, 32, [](AVRecord& fields) { fields.set(1, u32{1}); }).get<u32>(0)
#pragma once
#include "display/av/host/record.h"
#include "host/display/sessions.h"

namespace host {

class AvSession {
 public:
  // Waits until the image offers a session with the name `name`.
  AvSession(DisplaySessions& sessions, std::string_view name, u32 unit = 0);

  class Answer {
   public:
    Answer(IoStatus status, std::vector<std::byte> bytes) : status(status), bytes_(std::move(bytes)) {}
    template <typename T>
    T get(u32 slot) const {
      return AVRecord(std::span(bytes_)).get<T>(slot);
    }
    std::span<std::byte> data(u32 slot, u64 length) const {
      return AVRecord(std::span(bytes_)).data(slot, length);
    }
    IoStatus result() const { return status == IoStatus::ok ? get<IoStatus>(0) : status; }

    const IoStatus status;  // whether the command was transferred; the command's own result is in the fields

   private:
    mutable std::vector<std::byte> bytes_;
  };
  Answer command(u32 index, u32 size, const std::function<void(AVRecord&)>& fill = {});
  // Sends a command with `data_size` bytes after its usual fields.
  Answer send_command_with_data(u32 index, u32 size, u32 data_size,
                                const std::function<void(AVRecord&)>& fill);
  // Sends any header, even an invalid one.
  Answer send(const AVRecordHeader& header, const std::function<void(AVRecord&)>& fill = {});
  // Sends a command without waiting for its answer. Returns the command's number, for DisplaySessions::await_answer().
  u16 begin(const AVRecordHeader& header, const std::function<void(AVRecord&)>& fill = {}) const;
  Property copy(u32 index);  // sends a command that returns an object; throws if the command fails

  // Reads a property of the service.
  Property property(std::string_view name) const { return session_->property(name); }

  static const DisplaySession* find(const DisplaySessions& sessions, std::string_view name, u32 unit = 0);

 private:
  DisplaySessions& sessions_;
  const DisplaySession* session_;
};

}  // namespace host
