// Simulates the host's side of the display link. It calls the firmware and answers the firmware's calls. Calls can be
// nested.
//
//   DisplayLink link(session);
//   link.answer(driver_calls::may_start, [] { return true; });
//   link.open();
//   const u32 width = link.call(host_calls::display_width);
//
// A function that answers a call may call the firmware, which serves this call while it waits for the answer.
#pragma once
#include "display/protocol/call.h"
#include "display/protocol/link_message.h"
#include "host/session.h"

namespace host {

class DisplayLink {
 public:
  explicit DisplayLink(Session& session);

  void open();              // waits until the firmware requests the link, and opens it
  void reset_connection();  // discards the state of the link, because the firmware has restarted
  void stop_answering();    // simulates a crash of this driver: ignores all calls and answers of the firmware
  void reopen();            // opens the link again for the driver that follows a crashed one

  template <u32 code, typename Result, typename... Arguments>
  Result call(Call<code, Result(Arguments...)> call, std::type_identity_t<Arguments>... arguments) {
    return call.invoke([this](auto input, auto output) { send_call(code, input, output); }, arguments...);
  }
  std::function<void()> before_answer;  // called for each call of the firmware; may let time pass
  const link_region::State& state() const { return region_.at<link_region::State>(link_region::kState); }
  // Makes a call with any record, even an invalid one.
  void send_call(u32 selector, std::span<const u8> input, std::span<u8> output);

  template <typename Declared, typename Operation>
  void answer(Declared call, Operation operation) {
    answers_[call.selector] = [=](std::span<const u8> input, std::span<u8> output) {
      return call.serve(input, output, operation);
    };
  }

 private:
  using Answer = std::function<bool(std::span<const u8> input, std::span<u8> output)>;
  struct Stream {
    u32 opener, index;
    u32 top = 0;      // number of bytes in the host's buffer that active calls use
    u32 depth = 0;    // number of active calls from both sides
    u32 replies = 0;  // number of answers received for the innermost call
  };

  void discard_calls();
  void receive(LinkMessage message);
  void handle_call(Stream& stream, LinkMessage message);
  Stream& find_stream_for_call();
  void report_call(bool from_host, u32 selector, std::span<const u8> input,
                   std::optional<std::span<const u8>> output) const;
  std::span<u8> buffer(u32 side, const Stream& stream) const;

  Session& session_;
  Buffer region_;
  u32 alignment_ = 0;  // alignment of calls in the buffer; 0 until the firmware is ready
  std::map<u32, Answer> answers_;
  Stream streams_[2][link_region::kStreamCount];
  // Streams on which this host is answering a call of the firmware, innermost last.
  std::vector<Stream*> serving_;
};

}  // namespace host
