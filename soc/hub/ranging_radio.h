// Model of the ultra-wideband radio on a bus of the always-on processor. It receives its firmware from the hub and then
// measures the distance to other devices in any number of sessions. Like the real radio, it numbers its packets and
// verifies the checksums of received packets.
#pragma once
#include <deque>
#include <functional>
#include <map>
#include <set>
#include <string_view>
#include <vector>

#include "hub/ranging/link/packet.h"
#include "hub/ranging/link/status.h"
#include "hub/ranging/radio_message.h"
#include "soc/alarm.h"
#include "soc/pins.h"
#include "soc/spi_chip.h"

namespace soc {

class RangingRadio {
 public:
  RangingRadio(ChipInterface& chip, Pins& pins);

  double distance = 1;     // metres to the peer of every session
  double drift = 0;        // deviation of the radio's clock, in parts per million
  bool is_silent = false;  // the radio executes commands but sends nothing
  u8 successes = 3;        // number of successful measurements in each block of a session with a key
  u32 damages = 0;         // the radio damages this number of the packets that it sends next
  std::function<void(KessaOSPacket&)> damage = [](KessaOSPacket& packet) { ++packet.check; };
  u16 refuses_with = 0;  // status of the answers to commands that start sessions
  // Whether a session still measures once after the radio has accepted the command to stop it.
  bool completes_cycle = false;
  // Time from the answer to the command that stops a session until the session ends. Until then, the radio refuses to
  // start a session with the same number.
  Time end_delay = 0;

  // Simulated faults of the answer to a command. A refused command has no effect.
  enum class Fault { none, late, lost, corrupted, refused, duplicated };
  std::function<Fault(u32 command)> fault;
  Time lateness = 520 * kMillisecond;
  bool may_sleep = true;  // whether the radio may sleep between its sessions
  u32 updates = 0;        // number of commands received that update a running session
  u64 ticks() const;      // time of the radio's own clock
  void power_on();        // afterwards, the radio requests its firmware
  void reset();           // the radio loses its state
  void end_sessions();    // ends all sessions, as if the radio had ended them itself
  void write_log(std::string_view text);
  u32 session_count() const { return static_cast<u32>(sessions_.size()); }
  std::multiset<u32> session_numbers() const {  // the session numbers that were assigned by the host
    std::multiset<u32> numbers;
    for (const auto& [id, session] : sessions_) numbers.insert(session.uwb_session);
    return numbers;
  }
  std::vector<u8> firmware[3];  // the received segments of the firmware

  // The radio's three links to the sequencer. Each of them appears to the sequencer as a separate chip.
  SpiChip &commands = commands_, &frames = frames_, &data = data_;

 private:
  using Message = std::span<const std::byte>;
  struct Session {
    u8 type;
    u32 run;       // distinguishes the session from earlier sessions with the same number
    bool answers;  // whether the radio is the responder; the peer is then the initiator
    u64 peer;
    u32 uwb_session;  // the host's number for the session, if this type has one
    u16 blocks = 0;
    u8 subrate = 0, next_subrate = 0;  // number of intervals that are skipped between two measurements
  };
  struct SpiPort : SpiChip {
    SpiPort(RangingRadio& radio, u32 (RangingRadio::*exchange)(u32 word),
            void (RangingRadio::*end)() = nullptr)
        : radio(radio), answer(exchange), end(end) {}
    void select() override { radio.words_.clear(); }
    u32 exchange(u32 word, u32) override { return (radio.*answer)(word); }
    void deselect() override {
      if (end) (radio.*end)();
    }
    RangingRadio& radio;
    u32 (RangingRadio::*answer)(u32 word);
    void (RangingRadio::*end)();
  };

  u32 exchange_command(u32 word);
  void finish_command();
  u32 exchange_frame(u32 word);
  void end_frame();
  u32 exchange_data(u32 word);

  double speed() const;  // ticks of the radio's clock per nanosecond of simulated time
  void set_status(u32 status);
  void pulse();
  void boot(RadioBootCommand command);
  void receive_packet(const KessaOSPacket& packet);
  void handle_message(Message message, u16 sequence);
  void start(u32 id, Message message);
  void stop(u16 session);
  void measure(u16 session, u32 run);
  void send_measurement(u16 number, const Session& session);
  void finish_block(u16 number, Session& session);
  void finish_cycle(u16 number, const Session& session);
  void apply_next_subrate(u16 number, Session& session);
  void send_time_sync();
  void answer(Fault fault, Message message, u16 sequence);
  void send_packet(RadioPacketType type, Message message, u16 answers = 0, u8 endpoint = 0);
  void request_frame_transfer();

  ChipInterface& chip_;
  Pins& pins_;
  SpiPort commands_, frames_, data_;
  std::vector<u32> words_;  // words received in the current transfer

  u32 status_ = 0;
  u32 segment_ = 0, segment_size_ = 0;  // number and size of the firmware segment that the radio waits for
  std::map<u16, u32> registers_;
  // Announces a new status with a wake pulse, and repeats the pulse until the hub has read the status.
  Alarm wake_;
  bool has_announced_status_ = false;

  std::deque<KessaOSPacket> to_send_;
  Alarm next_frame_;
  std::vector<std::byte> unfinished_;  // the fragments of a message received so far
  std::map<u16, Session> sessions_;
  std::set<u16> ending_;  // numbers of the stopped sessions that have not ended yet
  u32 runs_ = 0, restarts_ = 0;
  u16 sent_ = 0;
};

}  // namespace soc
