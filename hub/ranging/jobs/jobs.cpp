#include "hub/ranging/jobs/jobs.h"

#include <utility>

#include "hub/ranging/jobs/kinds.h"
#include "hub/ranging/log.h"

OPTIONAL_SLOTS(job_kinds, ALL_JOB_KINDS)

namespace {
struct Place {
  JobKind* const* kind;  // null: the image does not contain this kind
  const char *job, *name;
  u8 first, last;
  s16 trigger;
  u32 rules;
  IoStatus status_when_full;

  bool takes(const ServiceRequest& request) const {
    return kind && request.kind >= first && request.kind <= last &&
           (trigger < 0 || request.trigger == trigger);
  }
};
using enum ServiceRequest::Kind;
#define SLOT(place, ...) {&job_kinds::place, __VA_ARGS__},
const Place kinds[] = {ALL_JOB_KINDS(SLOT)};
#undef SLOT

// Returns the slot of the first job that meets the condition.
template <typename Condition>
BEVRhuneJob** find(Condition holds) {
  for (const Place& place : kinds)
    if (place.kind)
      for (BEVRhuneJob*& job : (*place.kind)->places())
        if (job && holds(*job)) return &job;
  return nullptr;
}

// Destroys a job. Its slot is cleared first, so that nothing finds the job during its destruction.
void remove(BEVRhuneJob*& place) { std::destroy_at(std::exchange(place, nullptr)); }

void tell_of_job(const Place& place, const BEVRhuneJob& job, RhuneScheduler& scheduler) {
  const u16 ticket = job.request.ticket;
  const RhuneSchedulerTask* const task = place.rules & kHasSessionAtOnce ? scheduler.find(job) : nullptr;
  if (place.rules & kTellsMore) {
    if (task) RHUNE_DEBUG("Sched init task success. id = %d, ticket = %d", task->id, ticket);
    RHUNE_DEBUG("Created %s. Ticket: %d", place.job, ticket);
  } else {
    if (task) RHUNE_DEBUG("Sched init task success. id = %d ", task->id);
    RHUNE_DEBUG("Created %s", place.job);
  }
}

void tell_of_full(const Place& place, const ServiceRequest& request, const JobSetting& setting) {
  const u64 count = (*place.kind)->places().size();
  RHUNE_ERROR("failed to create job for ticket %d", request.ticket);
  RHUNE_ERROR("%s.size() == %zu", place.name, count);
  if (!(place.rules & kTellsMore)) return;
  const bool is_standard = request.kind == fira;
  setting.delegate.reportError(
      {.status = is_standard ? RangingStatus::fira_failed : RangingStatus::key_based_failed,
       .detail = RangingDetail::no_resource,
       .arguments = {static_cast<s64>(count)},
       .has_ticket = is_standard,
       .ticket = is_standard ? request.request_ticket : u16{0}});
}

IoStatus create(const Place& place, const ServiceRequest& request, const JobSetting& setting) {
  if (place.rules & kIsAlone)
    for (BEVRhuneJob*& job : (*place.kind)->places())
      if (job) {
        RHUNE_LOG("%s already defined for service ticket id %d. Overriding.", place.name,
                  job->request.ticket);
        remove(job);
      }
  if (place.rules & kHasSessionAtOnce && !setting.scheduler.has_room()) {
    if (place.rules & kTellsMore)
      RHUNE_ERROR("Scheduler task initialization failed. Ticket: %d", request.ticket);
    else
      RHUNE_ERROR("Scheduler task initialization failed");
    return IoStatus::error;
  }
  const BEVRhuneJob* const job = (*place.kind)->create(request, setting);
  if (place.job) job ? tell_of_job(place, *job, setting.scheduler) : tell_of_full(place, request, setting);
  return job ? IoStatus::ok : place.status_when_full;
}
}  // namespace

IoStatus create_job(const ServiceRequest& request, const JobSetting& setting) {
  if (findJobByTicket(request.ticket)) {
    RHUNE_ERROR("Job with this ticket ID (%d) already exists.", request.ticket);
    RHUNE_ERROR("The new job overrides it.");
    removeJobByTicket(request.ticket);
  }
  RHUNE_DEBUG("createJobForRequest for request ticket_id %d", request.request_ticket);
  for (const Place& place : kinds)
    if (place.takes(request)) return create(place, request, setting);
  if (request.kind == shared)
    RHUNE_ERROR("Failed to create P2S job. Invalid Ranging Trigger Event: %u", request.trigger);
  return IoStatus::error;
}

BEVRhuneJob* findJobByTicket(u16 ticket) {
  BEVRhuneJob** const place = find([=](auto& job) { return job.request.ticket == ticket; });
  return place ? *place : nullptr;
}

BEVRhuneJob* findTovikJobBySessionId(u32 uwb_session) {
  constexpr u32 kKeyBased = 16;
  BEVRhuneJob** const place = find([=](auto& job) {
    return job.request.session_type == kKeyBased && job.request.uwb_session() == uwb_session;
  });
  return place ? *place : nullptr;
}

bool removeJobByTicket(u16 ticket) {
  BEVRhuneJob** const place = find([=](auto& job) { return job.request.ticket == ticket; });
  if (place) remove(*place);
  return place;
}

// Removes the jobs for which `is_wanted` returns false. Peer-to-peer jobs are removed first. `is_wanted` is called only
// once for each job, because it writes to the log.
void remove_jobs(bool (*is_wanted)(const BEVRhuneJob& job)) {
  for (const bool is_peer_to_peer : {true, false})
    for (const Place& place : kinds)
      if (place.kind && (place.first == peer_to_peer) == is_peer_to_peer)
        for (BEVRhuneJob*& job : (*place.kind)->places())
          if (job && !is_wanted(*job)) remove(job);
}

void for_each_job(bool (*action)(void* context, BEVRhuneJob& job), void* context) {
  find([=](auto& job) { return action(context, job); });
}
