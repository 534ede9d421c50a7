// Plays the second sensing coprocessor for the first one. When it has power and is told to run, it requests the rings,
// registers its endpoints and sends its version. Tests implement the device behind its device endpoint.
#pragma once
#include <functional>
#include <string>

#include "common/link/smd_ring.h"
#include "host/session.h"
#include "sense/coprocessor/protocol.h"
#include "soc/alarm.h"
#include "soc/mailbox32.h"

namespace host {

class SecondCoprocessor {
 public:
  using Payload = std::span<const std::byte>;

  SecondCoprocessor(Session& session, soc::Mailbox32& mailbox);

  void send(CoprocessorEndpoint endpoint, u8 opcode, Payload payload);
  std::function<void(u8 opcode, Payload payload)> on_device_message;
  // Called when the coprocessor starts or is switched off; it has then lost its state.
  std::function<void()> on_reset = [] {};

  void crash(const std::string& message);
  void restart();  // restarts only this coprocessor
  void power_off();

  std::string version = "second sensing coprocessor";
  bool is_silent = false;      // the coprocessor does not start
  bool has_device = true;      // the coprocessor registers its device endpoint
  soc::Time device_delay = 0;  // delay before the device endpoint is registered
  // Delay before the coprocessor reads the words and messages that have arrived.
  soc::Time read_delay = Mailbox::kLatency;
  bool is_up() const { return is_up_; }

 private:
  class Ring final : public SmdRing {
   public:
    explicit Ring(soc::Mailbox32& mailbox) : mailbox_(mailbox) {}
    u32 address = 0;

   private:
    void notify_reader() override { mailbox_.send(coprocessor_control_word(kMessageReady).word); }
    soc::Mailbox32& mailbox_;
  };

  void handle_word(CoprocessorControlWord word);
  void open(Ring& ring, u32 size);
  void register_endpoints();
  void read_messages();
  void answer(u8 endpoint, u8 opcode, Payload payload);
  void send_word(CoprocessorCommand command, u32 argument = 0) {
    mailbox_.send(coprocessor_control_word(command, argument).word);
  }

  Session& session_;
  soc::Mailbox32& mailbox_;
  soc::Alarm starts_, reads_, registers_;
  Ring incoming_{mailbox_}, outgoing_{mailbox_};
  u16 sent_[kCoprocessorEndpointCount] = {};
  bool runs_ = false;  // has power and was told to run
  bool is_up_ = false;
};

}  // namespace host
