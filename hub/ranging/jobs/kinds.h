// The list of all kinds of jobs, with the requests that they handle. The file that implements a kind adds its pool of
// jobs to the list:
//
//   constinit JobPool<BEVRhuneFiraJob, 6> fira_jobs;
//   JOB_KIND(fira, fira_jobs);
//
// Requests for kinds that the image does not contain are refused.
#pragma once
#include <memory>
#include <span>

#include "common/slots.h"
#include "hub/ranging/jobs/job.h"

class JobKind {
 public:
  virtual BEVRhuneJob* create(const ServiceRequest& request,
                              const JobContext& context) = 0;  // returns null if all slots are in use
  virtual std::span<BEVRhuneJob*> slots() = 0;                 // the slots for jobs; null in unused slots

 protected:
  ~JobKind() = default;
};

template <typename Job, u32 size>
class JobPool : public JobKind {
 public:
  BEVRhuneJob* create(const ServiceRequest& request, const JobContext& context) override {
    for (u32 i = 0; i < size; ++i) {
      if (jobs_[i]) continue;
      jobs_[i] = new (memory_[i]) Job(request, context);
      return jobs_[i];
    }
    return nullptr;
  }
  std::span<BEVRhuneJob*> slots() override { return jobs_; }

 private:
  BEVRhuneJob* jobs_[size] = {};
  alignas(Job) std::byte memory_[size][sizeof(Job)] = {};
};

#define JOB_KIND(slot, object) FILL_SLOT(job_kinds, slot, object)

enum JobOption : u32 {
  kReservesSession = 1,      // a new job reserves a session immediately, and is refused if no session is free
  kReplacesExistingJob = 2,  // a new job replaces the existing job of its kind
  kReportsJobDetails = 4,    // logs the host's ID of the job (ticket), and reports a full JobPool to the host
};

// The kinds of jobs. Each entry consists of:
// - the name of the kind, which JOB_KIND needs
// - the names by which the log calls a job of this kind, and the list of these jobs (null: the kind logs its jobs
//   itself)
// - the first and the last `ServiceRequest::kind` that the kind handles
// - the required `ServiceRequest::trigger` (-1: any)
// - a combination of JobOption
// - the status if the JobPool is full
// Activity reports to the host list the jobs in the order of these kinds.
#define ALL_JOB_KINDS(JOB_ENTRY)                                                                    \
  JOB_ENTRY(generalized, nullptr, nullptr, 0, max_generalized_mode, -1, 0, IoStatus::no_resources)  \
  JOB_ENTRY(key_based, "tovik job", "tovik_jobs", key_based, key_based, -1,                         \
            kReservesSession | kReportsJobDetails, IoStatus::no_memory)                             \
  JOB_ENTRY(fira, "FiRa unicast job", "fira_unicast_jobs_", fira, fira, -1, kReportsJobDetails,     \
            IoStatus::no_memory)                                                                    \
  JOB_ENTRY(peer_to_peer, "p2p_job", "p2p_jobs_", peer_to_peer, peer_to_peer, -1, kReservesSession, \
            IoStatus::no_memory)                                                                    \
  JOB_ENTRY(share_initiator, "p2s_initiator_job_", "p2s_initiator_job_", shared, shared, 0,         \
            kReplacesExistingJob, IoStatus::no_memory)                                              \
  JOB_ENTRY(share_responder, "p2s_responder_job_", "p2s_responder_job_", shared, shared, 1,         \
            kReplacesExistingJob, IoStatus::no_memory)

DECLARE_SLOTS(job_kinds, JobKind, ALL_JOB_KINDS)
