// The protocol by which two processors set up the memory that they share. It defines for each kind of link which side
// sends the first word, which side provides the memory, and which side lays out the rings in it. The side that lays out
// the rings is the owner, the other side is the client. Once packets may flow, the protocol starts and stops them.
//
//   owner, uses the client's memory        client
//     ready                            -->
//                                      <-- go
//     requests memory                  -->
//                                      <-- memory
//     ring that the owner reads        -->
//     ring that the owner writes       -->
//                                      <-- start
//     started                          -->
//
//   owner, with its own memory             client, sends "go" without waiting
//                                      <-- go
//     memory: its size, its address    -->
//     ring that the owner reads        -->
//     ring that the owner writes       -->
//     setup complete                   -->
//                                      <-- client ready
//
// The elements of both examples can be combined freely. Derived classes transfer the words and map the memory.
//
// To reconnect, the side that has sent the first word sends it again. It may do so at any time, for example after a
// restart. The other side then resets its state, and answers. It cannot reconnect by itself.
//
// If the client sends "ready" again before it has answered the owner's request for memory, it gets a second request. It
// has to answer both with the same address, because the owner uses the memory of the first answer.
#pragma once
#include <span>

#include "common/link/link_word.h"

enum class LinkHandshake : u8 {
  send_ready,
  wait_for_ready,
  wait_for_go_message,  // waits for "go" without sending "ready"
  send_go_message,      // sends "go" without waiting for "ready"
};

// The messages that both sides exchange once the rings exist.
enum class LinkActivation : u8 {
  controlled_by_both_sides,  // either side requests start, stop or shutdown, and the other side answers
  controlled_by_client,      // the client requests start, stop or quiesce, in any order
  always_on,                 // packets flow as soon as the client is ready
};

struct LinkConfig {
  // Sizes of the rings that the owner reads and writes, multiples of 64 bytes. While the client sleeps, the owner
  // writes to the ring `history`.
  struct Rings {
    u32 history = 0, reads = 0, writes = 0;

    constexpr u32 total() const { return history + reads + writes; }
  };

  LinkHandshake handshake = LinkHandshake::send_ready;
  LinkActivation activation = LinkActivation::controlled_by_both_sides;
  Rings rings = {};  // used by the owner, which lays out the rings

  constexpr bool owns_ring_memory() const { return rings.total(); }
};

struct LinkMemory {
  u64 address = 0;             // the address that the other side uses; 0: no memory
  std::span<std::byte> bytes;  // the complete memory, which several links may share
  u64 offset = 0;              // offset of this link's part in `bytes`
};

// The state of the packet flow, as requested by the other side. If this side stops the packets, the state remains
// `running`.
enum class LinkActivity : u8 {
  shut_down,
  stopped,
  shutting_down,
  stopping,
  starting,
  running,
  quiescing,
  quiesced,
};

class LinkConversation {
 public:
  enum State : u8 {
    waiting_for_ready,
    waiting_for_go_message,
    waiting_for_memory,
    waiting_for_rings,
    waiting_for_client,   // the owner waits until the client is ready
    waiting_for_owner,    // the client waits until the owner has completed the setup
    waiting_until_ready,  // the client waits until set_client_ready() is called
    waiting_for_start,    // the rings exist from this state on
    waiting_for_start_confirmation,
    started,
    waiting_for_stop_confirmation,
    stopped,
  };

  constexpr explicit LinkConversation(const LinkConfig& config) : config(config) {}
  LinkConversation(const LinkConversation&) = delete;

  void begin();  // starts the connection or restarts it; may be called at any time
  [[nodiscard]] bool receive(LinkWord word);  // false: the word is invalid in this state; nothing has changed

  // Client: completes the setup; with LinkActivation::always_on, packets flow from now on.
  void set_client_ready();
  // Starts the link again after a call of stop(). Otherwise, links start by themselves.
  void start();
  // Stops the packets. With kLinkQuiesce, which needs LinkActivation::controlled_by_client, the other side reports
  // `quiesced` instead of `stopped`. Returns false if the stop is not complete yet; on_stopped() reports its end.
  [[nodiscard]] bool stop(LinkCommand how = kLinkStop);
  void shut_down();  // makes both sides release the rings; may only be called while the link is started

  State state() const { return state_; }
  bool is_open() const { return state_ >= waiting_for_start; }
  LinkActivity activity() const { return activity_; }

  LinkConfig config;  // must not change after begin()

 protected:
  ~LinkConversation() = default;

  virtual void send_word(LinkWord word) = 0;

  // Called on the owner: returns the owner's own memory for the rings. If there is none, the client has to provide it.
  virtual LinkMemory owner_ring_memory(u64 /*size*/) { return {}; }
  // Called on the client: returns memory for the rings of an owner that has none.
  virtual LinkMemory client_memory(u64 /*size*/) { return {}; }
  // Maps the other side's memory; empty: it cannot be used.
  virtual std::span<std::byte> map(u64 address, u64 size) = 0;
  virtual void release_ring_memory() = 0;  // called after a shutdown, when the rings are no longer used
  // Sets memory that is known before the other side announces it.
  void set_peer_memory(u64 address, u64 size) { preset_memory_ = {address, size}; }

  // `which` is kLinkRingToOwner, kLinkRingFromOwner or kLinkHistoryRing.
  virtual void set_up_ring(LinkCommand which, std::span<std::byte> memory, bool initialize) = 0;
  virtual void read_ring() = 0;  // processes all records that the other side has written

  virtual void on_opened() {}  // called when the rings can be used; the other side has lost all earlier state
  // Called for each change of the activity. When the other side requests a change, this function is called before and
  // after the answer, for example with `stopping` and then with `stopped`.
  virtual void on_activity_changed(LinkActivity) {}
  virtual void on_stopped() {}
  // Called when the other side reports that the ring to which this side writes has space again.
  virtual void on_space_available() {}

 private:
  struct Step;
  static const Step kSteps[];
  struct Region {
    u64 address = 0, size = 0;
  };

  State initial_state() const;
  bool is_opening_word(LinkWord word) const;
  void report_shutdown_and_reset();
  void reset_state();
  void open(State state);
  void start_packet_transfer();
  void set_activity(LinkActivity activity);
  bool confirm_activity_change(LinkActivity during, LinkCommand answer, LinkActivity after);
  void request_stop(LinkCommand how);

  bool handle_ready(LinkWord);
  bool begin_memory_setup(LinkWord);
  void lay_out_rings(std::span<std::byte> memory, u64 offset);
  bool handle_client_memory_message(LinkWord word);
  bool handle_memory_request(LinkWord word);
  bool handle_memory_size_or_address(LinkWord word);
  bool handle_ring_description(LinkWord word);
  bool handle_setup_complete(LinkWord);
  bool handle_client_ready(LinkWord);
  bool handle_start(LinkWord);
  bool handle_started(LinkWord);
  bool handle_stop(LinkWord);
  bool handle_stopped_message(LinkWord);
  bool handle_quiesce(LinkWord);
  bool handle_shut_down_message(LinkWord);
  bool handle_shut_down_done_message(LinkWord);
  bool handle_ring_full(LinkWord word);
  bool handle_space_available(LinkWord);

  State state_ = waiting_for_ready;
  LinkActivity activity_ = LinkActivity::shut_down;
  bool is_start_requested_ = true, is_ready_ = false;

  // Used only if this side is the client, not the owner of the rings.
  Region preset_memory_, announced_memory_;
  bool is_address_announced_ = false, reads_ = false, writes_ = false;
  std::span<std::byte> memory_;
};
