// The link to the baseband, which both sides switch off between bursts. A side that wants to send wakes the other side
// with a link command, which is answered. After a quiet time, one side sends a command that puts both sides to sleep.
//
// The link must be used on the main run loop; only `send` can be called from any thread.
#pragma once
#include "hub/links/baseband/packet.h"
#include "hub/links/baseband/uart_stream.h"

class UartBasebandLink final : UartStreamClient {
 public:
  enum Option : u32 { kStartsQuiesced = 1 << 0, kPowerHoldDisabled = 1 << 1 };

  // Properties of the link. All other properties belong to the UART's data stream.
  enum Property : u32 {
    kWakeTimeout = 0x102'0000,  // in microseconds, as all times of this list
    kPeerWakeDelay,             // time after waking the peer until it can receive
    kTransmitGap,               // pause between two packets
    kPeerAwakeTime,
    kAwakeWindow,     // longest time until the link sleeps again, even if there is more to send
    kShortIdleDelay,  // idle time until the link sleeps, after a packet with allows_early_sleep()
    kIdleDelay,       // the same after any other packet
    kWakeRetries,

    kWakeAttemptCount = 0x102'0100,
    kCompletedWakeCount,
    kWakeTimeoutCount,
    kAbandonedWakeCount,
    kQuiescedWhileWakingCount,
    kPeerWakeCount,
  };
  static constexpr u32 kSettingCount = 8, kCounterCount = 6;

  constexpr UartBasebandLink(UartDevice& device, u32 options, u32 rate)
      : options_(options), stream_(device, rate) {}

  bool isUsable() const { return true; }  // a UART is always usable
  void start(RunLoop& run_loop);
  // Sets the buffers of the link. `received` collects received data, and its completion function is called for each
  // frame. `command` is used to send wake and sleep commands. Until this function is called, the link stays asleep.
  // `prefix` is sent with each wake command.
  void attach(UartBasebandPacket& received, UartBasebandPacket& command, const Bytes& prefix);

  // Sends a packet whose frame was finished with seal(). The packet's completion function is called when the packet has
  // been sent, or when sending has failed.
  void send(UartBasebandPacket& packet);
  // Cancels a packet that is still queued: calls its completion function with `aborted`. Has no effect on other
  // packets.
  void cancel_packet(UartBasebandPacket& packet);

  IoStatus setProperty(u32 key, u32 value);
  IoStatus getProperty(u32 key, u32* value) const;
  // Properties of variable size, which UART links do not have.
  IoStatus setPropertyData(u32, Bytes) { return IoStatus::bad_argument; }
  IoStatus getPropertyData(u32, Writer&) const { return IoStatus::bad_argument; }

  void reset() { enter_state(State::asleep); }
  void setQuiesced(bool on) { handle(on ? Event::quiesce : Event::resume); }
  bool isQuiesced() const { return state_ == State::quiesced; }
  std::span<const u32, kCounterCount> counters() const { return counters_; }

 private:
  enum class State : u32 {
    asleep,
    waking,
    woken_by_peer,
    awake,
    awake_for_peer,
    going_to_sleep,
    peer_going_to_sleep,
    quiesced
  };
  enum class Event : u32 {
    state_entered,
    packet_queued,
    peer_wakes,
    timed_out,
    peer_sleeps,
    packet_finished,
    resume,
    quiesce,
    wake_command_sent,
    sleep_command_sent
  };

  class Queue {  // must be used with interrupts masked
   public:
    UartBasebandPacket* first() const { return first_; }
    void append(UartBasebandPacket& packet);
    void push_front(UartBasebandPacket& packet);
    bool remove(UartBasebandPacket& packet);  // returns false if the packet is not in the queue
    UartBasebandPacket* pop();

   private:
    UartBasebandPacket* first_ = nullptr;
    UartBasebandPacket** last_link_ = &first_;
  };

  void enter_state(State state);
  void handle(Event event);
  void dispatch_event(Event event);
  void handle_while_asleep(Event event);
  void handle_while_waking(Event event);
  void handle_while_woken_by_peer(Event event);
  void handle_while_awake(Event event);
  void handle_while_awake_for_peer(Event event);
  void handle_while_going_to_sleep(Event event);
  void handle_while_peer_going_to_sleep(Event event);
  void handle_while_quiesced(Event event);
  void change_state(State state);  // cancels all awaited events

  u32 setting(Property key) const { return settings_[key - kWakeTimeout]; }
  void count(Property key) { ++counters_[key - kWakeAttemptCount]; }
  void set_awaited_events(std::initializer_list<Event> events);
  bool complete_event(Event event);  // returns whether this was the last awaited event
  bool is_awaited(Event event) const { return awaited_ >> static_cast<u32>(event) & 1; }

  void power_on();
  void shut_down();
  void send_command(BasebandCommand command, bool is_urgent,
                    void (*on_sent)(void* link, IoStatus status, UartBasebandPacket& packet));
  template <Event event>
  static void on_packet_sent(void* link, IoStatus, UartBasebandPacket&) {
    static_cast<UartBasebandLink*>(link)->handle(event);
  }
  template <State state>
  static void enter_state_when_sent(void* link, IoStatus, UartBasebandPacket&);

  void start_packet_if_idle();
  void send_or_sleep();
  void start_next_packet();
  void cancel_first_packet();
  void continue_packet(IoStatus status);
  void continue_transmission() { continue_packet(IoStatus::ok); }
  void finish(IoStatus status);

  void transmitComplete(IoStatus status) override { continue_packet(status); }
  void receive(Bytes data) override;
  void read_frames();

  template <Event event>
  void handle_event() {
    handle(event);
  }

  const u32 options_;
  UartStream stream_;
  UartBasebandPacket* received_ = nullptr;
  UartBasebandPacket* command_ = nullptr;
  const Bytes* prefix_ = nullptr;

  State state_ = State::asleep;
  u32 awaited_ = 0;  // awaited events, one bit each
  u32 retries_left_ = 0;
  // `next_transmission_`: earliest time of the next transmission.
  u64 idle_deadline_ = 0, next_transmission_ = 0;
  std::array<u32, kSettingCount> settings_{50'000, 2'000, 500, 50'000, 40'000, 0, 5'000, 0};
  std::array<u32, kCounterCount> counters_{};

  Queue queue_;
  UartBasebandPacket* current_ = nullptr;
  Bytes to_write_;
  bool uses_short_idle_delay_ = true;
  bool has_missed_bytes_ = false;  // received bytes were lost, so the incomplete frame must be discarded

  RunLoopEventSource queued_{}, peer_wakes_{};
  TimerRunLoopEventSource transmit_timer_{}, state_timer_{};
};
