#include "neural/framework/host/channels.h"

#include <cstring>

Channels::Channels(CObject* parent, std::span<const ChannelParameters> plans, int priority)
    : count_(plans.size()),
      places_(new ChannelLocation[count_]()),
      managers_(new std::unique_ptr<CRealChannel>[count_]) {
  instance = this;
  for (u64 i = 0; i < count_; ++i)
    if (!places_[i].manager) create_manager(parent, plans, plans[i].doorbell, priority);
}

void Channels::create_manager(CObject* parent, std::span<const ChannelParameters> plans, u32 doorbell,
                              int priority) {
  const std::unique_ptr<ChannelParameters[]> group(new ChannelParameters[count_]);
  u64 size = 0;
  for (const ChannelParameters& plan : plans)
    if (plan.doorbell == doorbell) group[size++] = plan;
  auto& manager = managers_[manager_count_++];
  manager.reset(new CRealChannel(parent->NameAppend("ChMan", static_cast<int>(doorbell)), parent, priority,
                                 doorbell, {group.get(), size}));
  u64 index = 0;
  for (u64 i = 0; i < count_; ++i)
    if (plans[i].doorbell == doorbell) places_[i] = {plans[i].name, manager.get(), index++};
}

const Channels::ChannelLocation* Channels::find(const char* name) const {
  for (u64 i = 0; i < count_; ++i)
    if (std::strcmp(places_[i].name, name) == 0) return &places_[i];
  return nullptr;
}

void Channels::handle_lost_doorbells() const {
  for (u32 i = 0; i < manager_count_; ++i) managers_[i]->handle_lost_doorbell();
}

std::unique_ptr<Channels> RealChannelCreate(CObject* parent, u32 rows, ChannelRow* table, int priority) {
  const std::unique_ptr<ChannelParameters[]> plans(new ChannelParameters[rows]);
  for (u32 i = 0; i < rows; ++i) plans[i] = channel_parameters(table, i);
  return std::make_unique<Channels>(parent, std::span(plans.get(), rows), priority);
}
int RealChannelGet(const char* name, CChannelManager** manager, u64* index) {
  const Channels::ChannelLocation* const place = Channels::instance->find(name);
  if (!place) return -1;
  *manager = place->manager;
  *index = place->index;
  return 0;
}
CChannelManager* RealChannelManagerTargetGet(const char* name) {
  const Channels::ChannelLocation* const place = Channels::instance->find(name);
  return place ? place->manager : nullptr;
}
u64 RealChannelIndexTargetGet(const char* name) {
  const Channels::ChannelLocation* const place = Channels::instance->find(name);
  return place ? place->index : 0;
}
