// The words that two processors exchange about the memory that they share, for either side of every link: who greets whom,
// whose memory it is and who lays out the rings in it, until packets may flow; then their start and stop.
//
//   owner, with the other's memory         client
//     ready                            -->
//                                      <-- go
//     wants memory                     -->
//                                      <-- memory
//     reads this ring, writes that one -->
//                                      <-- start
//     started                          -->
//
//   owner, with memory of its own          client, which says without a greeting that it is there
//                                      <-- go
//     memory: its size, its address    -->
//     reads this ring, writes that one -->
//     that was all                     -->
//                                      <-- ready for it
//
// The parts of the two combine freely. Who derives from it says how words and memory get across.
//
// Either side may begin at any time: because it was started again, or because it finds the rings gone. The other one
// hears the first word in whatever state it is, forgets all that was, and answers. There is no second way to begin.
#pragma once
#include <span>

#include "common/link/link_word.h"

enum class LinkOpening : u8 {
  greets,
  is_greeted,
  awaits_go,  // which comes by itself
  goes,       // that is the other side of it
};

// What the two say once there are rings.
enum class LinkFlow : u8 {
  by_turns,    // start, stop and so on, each with its answer; in the end a shut-down
  on_request,  // the client says start, stop or be quiet whenever it likes
  always,      // packets flow as soon as the client is ready
};

struct LinkManner {
  struct Rings {  // bytes, each a multiple of 64
    u32 kept = 0, reads = 0, writes = 0;

    constexpr u32 total() const { return kept + reads + writes; }
  };

  LinkOpening opening = LinkOpening::greets;
  LinkFlow flow = LinkFlow::by_turns;
  Rings rings = {};  // of the owner, who lays them out; a client has none here

  constexpr bool is_owner() const { return rings.total(); }
};

struct LinkMemory {
  u64 address = 0;             // as the other side needs it; 0: there is none
  std::span<std::byte> bytes;  // all of it, which several links may share
  u64 offset = 0;              // of this link's part
};

// What the other side wants of the packets.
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
    waits_for_greeting,
    waits_for_go,
    waits_for_memory,
    waits_for_rings,
    waits_for_client,  // the owner, until the client is ready
    waits_for_owner,   // the client, until the owner says that this was all
    waits_for_user,    // the client, until client_is_ready()
    waits_for_start,   // there are rings from here on
    waits_for_started,
    started,
    waits_for_stopped,
    stopped,
  };

  constexpr explicit LinkConversation(const LinkManner& manner) : manner(manner) {}
  LinkConversation(const LinkConversation&) = delete;

  void begin();                               // at any time
  [[nodiscard]] bool receive(LinkWord word);  // false: out of place or impossible, and nothing has changed

  void client_is_ready();  // where packets flow from then on
  // Links start by themselves unless they are stopped before. `how` may be kLinkQuiesce.
  void start();
  [[nodiscard]] bool stop(LinkCommand how = kLinkStop);  // false: has_stopped() tells later
  void shut_down();                                      // while it is started

  State state() const { return state_; }
  bool is_open() const { return state_ >= waits_for_start; }
  LinkActivity activity() const { return activity_; }

  LinkManner manner;  // may change until it begins

 protected:
  ~LinkConversation() = default;

  virtual void say(LinkWord word) = 0;

  virtual LinkMemory own_memory(u64) { return {}; }             // of an owner who needs not ask for it
  virtual LinkMemory provide_memory(u64) { return {}; }         // for an owner who asks
  virtual std::span<std::byte> map(u64 address, u64 size) = 0;  // the other side's; empty: it cannot be used
  virtual void drop_memory() = 0;                               // with the rings, after a shut-down
  void know_memory(u64 address, u64 size) { known_ = {address, size}; }  // before the other side tells

  // `which` is the word that tells the client of the ring.
  virtual void set_up_ring(LinkCommand which, std::span<std::byte> memory, bool initialize) = 0;
  virtual void read_ring() = 0;  // takes all that the other side has written

  virtual void opened() {
  }  // the rings may be used, and the other side knows nothing of what it was told before
  virtual void changed(LinkActivity) {}  // the other side gets its answer between the two changes of a word
  virtual void has_stopped() {}
  virtual void has_room() {}  // again, after the other side was told that there was none

 private:
  struct Step;
  static const Step kSteps[];
  struct Place {
    u64 address = 0, size = 0;
  };

  State first_state() const;
  bool begins(LinkWord word) const;
  void start_over();
  void forget();
  void open(State state);
  void flow();
  void note(LinkActivity activity);
  bool answer(LinkActivity first, LinkCommand word, LinkActivity then);
  void ask_for_stop(LinkCommand how);

  bool answer_greeting(LinkWord);
  bool agree_on_memory(LinkWord);
  void lay_out(std::span<std::byte> memory, u64 offset);
  bool use_memory(LinkWord word);
  bool hand_out_memory(LinkWord word);
  bool note_memory(LinkWord word);
  bool take_ring(LinkWord word);
  bool take_set_up(LinkWord);
  bool take_client(LinkWord);
  bool take_start(LinkWord);
  bool take_started(LinkWord);
  bool take_stop(LinkWord);
  bool take_stopped(LinkWord);
  bool take_quiesce(LinkWord);
  bool take_shut_down(LinkWord);
  bool take_is_shut_down(LinkWord);
  bool tell_room(LinkWord word);
  bool take_room(LinkWord);

  State state_ = waits_for_greeting;
  LinkActivity activity_ = LinkActivity::shut_down;
  bool wants_to_run_ = true, is_ready_ = false;

  // Of a client.
  Place known_, told_;
  bool address_is_told_ = false, reads_ = false, writes_ = false;
  std::span<std::byte> memory_;
};
