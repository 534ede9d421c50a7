// All channels between firmware and host, by index in the table and by name.
#pragma once
#include "neural/framework/host/real_channel.h"

class Channels {
 public:
  static inline Channels* instance = nullptr;

  // Creates a manager for the channels of each doorbell. Its name consists of the parent's name and the doorbell's
  // number.
  Channels(CObject* parent, std::span<const ChannelParameters> plans, int priority);
  ~Channels() { instance = nullptr; }
  Channels(const Channels&) = delete;

  struct ChannelLocation {
    const char* name;
    CChannelManager* manager;
    u64 index;  // index of the channel in its manager
  };
  Channel& operator[](u32 row) const { return places_[row].manager->channel(places_[row].index); }
  const ChannelLocation* find(const char* name) const;  // null: unknown name
  // Call this after the chip was without power, since doorbells that the host rang meanwhile can be lost.
  void handle_lost_doorbells() const;

 private:
  void create_manager(CObject* parent, std::span<const ChannelParameters> plans, u32 doorbell, int priority);

  const u64 count_;
  const std::unique_ptr<ChannelLocation[]> places_;
  const std::unique_ptr<std::unique_ptr<CRealChannel>[]> managers_;
  u32 manager_count_ = 0;
};

std::unique_ptr<Channels> RealChannelCreate(CObject* parent, u32 rows, ChannelRow* table, int priority);
int RealChannelGet(const char* name, CChannelManager** manager, u64* index);  // 0, or -1 for an unknown name
CChannelManager* RealChannelManagerTargetGet(const char* name);               // null: unknown name
u64 RealChannelIndexTargetGet(const char* name);                              // 0: first channel, or unknown
