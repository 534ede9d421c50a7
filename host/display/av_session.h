// A service of a display's link, as its host's driver asks it: a record of fields goes there with the question and comes
// back with the answer.
//
//   host::AvSession power(machine.sessions(37), "pyxav-power-zorc");
//   power.ask(0, 32, [](AVRecord& fields) { fields.set(1, u32{1}); }).get<u32>(0)
#pragma once
#include "display/av/host/record.h"
#include "host/display/sessions.h"

namespace host {

class AvSession {
 public:
  // Waits until the image offers a session of that name.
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

    const IoStatus status;  // of the transport

   private:
    mutable std::vector<std::byte> bytes_;
  };
  Answer ask(u32 index, u32 size, const std::function<void(AVRecord&)>& fill = {});
  // With so many bytes behind the command's usual fields.
  Answer ask_with_data(u32 index, u32 size, u32 more, const std::function<void(AVRecord&)>& fill);
  // Any header, also a wrong one.
  Answer send(const AVRecordHeader& header, const std::function<void(AVRecord&)>& fill = {});
  // Without waiting for the answer, which the sessions have by this number.
  u16 begin(const AVRecordHeader& header, const std::function<void(AVRecord&)>& fill = {}) const;
  Property copy(u32 index);  // of a command that answers with an object; throws if it does not

  Property property(std::string_view name) const { return session_->property(name); }  // of the service

  static const DisplaySession* find(const DisplaySessions& sessions, std::string_view name, u32 unit = 0);

 private:
  DisplaySessions& sessions_;
  const DisplaySession* session_;
};

}  // namespace host
