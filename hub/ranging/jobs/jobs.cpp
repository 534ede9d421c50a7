#include "hub/ranging/jobs/jobs.h"

#include <utility>

#include "hub/ranging/jobs/kinds.h"
#include "hub/ranging/log.h"

OPTIONAL_SLOTS(job_kinds, ALL_JOB_KINDS)

namespace {
struct JobEntry {
  JobKind* const* kind;  // null: the image does not contain this kind
  const char *job, *name;
  u8 first, last;
  s16 trigger;
  u32 rules;
  IoStatus status_when_full;

  bool accepts(const ServiceRequest& request) const {
    return kind && request.kind >= first && request.kind <= last &&
           (trigger < 0 || request.trigger == trigger);
  }
};
using enum ServiceRequest::Kind;
#define JOB_ENTRY(entry, ...) {&job_kinds::entry, __VA_ARGS__},
const JobEntry kinds[] = {ALL_JOB_KINDS(JOB_ENTRY)};
#undef JOB_ENTRY

// Returns the slot of the first job that meets the condition.
template <typename Condition>
BEVRhuneJob** find(Condition holds) {
  for (const JobEntry& entry : kinds)
    if (entry.kind)
      for (BEVRhuneJob*& job : (*entry.kind)->slots())
        if (job && holds(*job)) return &job;
  return nullptr;
}

// Destroys a job. Its slot is cleared first, so that nothing finds the job during its destruction.
void remove(BEVRhuneJob*& slot) { std::destroy_at(std::exchange(slot, nullptr)); }

void log_created_job(const JobEntry& entry, const BEVRhuneJob& job, RhuneScheduler& scheduler) {
  const u16 ticket = job.request.ticket;
  const RhuneSchedulerTask* const task = entry.rules & kReservesSession ? scheduler.find(job) : nullptr;
  if (entry.rules & kReportsJobDetails) {
    if (task) RHUNE_DEBUG("Sched init task success. id = %d, ticket = %d", task->id, ticket);
    RHUNE_DEBUG("Created %s. Ticket: %d", entry.job, ticket);
  } else {
    if (task) RHUNE_DEBUG("Sched init task success. id = %d ", task->id);
    RHUNE_DEBUG("Created %s", entry.job);
  }
}

void report_full_pool(const JobEntry& entry, const ServiceRequest& request, const JobContext& context) {
  const u64 count = (*entry.kind)->slots().size();
  RHUNE_ERROR("failed to create job for ticket %d", request.ticket);
  RHUNE_ERROR("%s.size() == %zu", entry.name, count);
  if (!(entry.rules & kReportsJobDetails)) return;
  const bool is_standard = request.kind == fira;
  context.delegate.reportError(
      {.status = is_standard ? RangingStatus::fira_ranging_failed : RangingStatus::key_based_ranging_failed,
       .detail = RangingErrorDetail::out_of_resources,
       .arguments = {static_cast<s64>(count)},
       .has_ticket = is_standard,
       .ticket = is_standard ? request.request_ticket : u16{0}});
}

IoStatus create(const JobEntry& entry, const ServiceRequest& request, const JobContext& context) {
  if (entry.rules & kReplacesExistingJob)
    for (BEVRhuneJob*& job : (*entry.kind)->slots())
      if (job) {
        RHUNE_LOG("%s already defined for service ticket id %d. Overriding.", entry.name,
                  job->request.ticket);
        remove(job);
      }
  if (entry.rules & kReservesSession && !context.scheduler.has_free_task_slot()) {
    if (entry.rules & kReportsJobDetails)
      RHUNE_ERROR("Scheduler task initialization failed. Ticket: %d", request.ticket);
    else
      RHUNE_ERROR("Scheduler task initialization failed");
    return IoStatus::error;
  }
  const BEVRhuneJob* const job = (*entry.kind)->create(request, context);
  if (entry.job) {
    if (job)
      log_created_job(entry, *job, context.scheduler);
    else
      report_full_pool(entry, request, context);
  }
  return job ? IoStatus::ok : entry.status_when_full;
}
}  // namespace

IoStatus create_job(const ServiceRequest& request, const JobContext& context) {
  if (findJobByTicket(request.ticket)) {
    RHUNE_ERROR("Job with this ticket ID (%d) already exists.", request.ticket);
    RHUNE_ERROR("The new job overrides it.");
    removeJobByTicket(request.ticket);
  }
  RHUNE_DEBUG("createJobForRequest for request ticket_id %d", request.request_ticket);
  for (const JobEntry& entry : kinds)
    if (entry.accepts(request)) return create(entry, request, context);
  if (request.kind == shared)
    RHUNE_ERROR("Failed to create P2S job. Invalid Ranging Trigger Event: %u", request.trigger);
  return IoStatus::error;
}

BEVRhuneJob* findJobByTicket(u16 ticket) {
  BEVRhuneJob** const slot = find([=](auto& job) { return job.request.ticket == ticket; });
  return slot ? *slot : nullptr;
}

BEVRhuneJob* findTovikJobBySessionId(u32 uwb_session) {
  const auto matches = [=](const BEVRhuneJob& job) {
    return job.request.session_type == kKeyBasedSession && job.request.uwb_session() == uwb_session;
  };
  BEVRhuneJob** slot = find([=](auto& job) { return matches(job) && job.isRanging(); });
  if (!slot) slot = find(matches);
  return slot ? *slot : nullptr;
}

bool removeJobByTicket(u16 ticket) {
  BEVRhuneJob** const slot = find([=](auto& job) { return job.request.ticket == ticket; });
  if (slot) remove(*slot);
  return slot;
}

// Removes the jobs for which `is_wanted` returns false. Peer-to-peer jobs are removed first. `is_wanted` is called only
// once for each job, because it writes to the log.
void remove_unwanted_jobs(bool (*is_wanted)(const BEVRhuneJob& job)) {
  for (const bool is_peer_to_peer : {true, false})
    for (const JobEntry& entry : kinds)
      if (entry.kind && (entry.first == peer_to_peer) == is_peer_to_peer)
        for (BEVRhuneJob*& job : (*entry.kind)->slots())
          if (job && !is_wanted(*job)) remove(job);
}

bool any_job(bool (*handles)(void* context, BEVRhuneJob& job), void* context) {
  return find([=](auto& job) { return handles(context, job); });
}
