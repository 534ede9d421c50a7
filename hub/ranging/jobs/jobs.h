// Functions to create, find and remove ranging jobs.
#pragma once
#include <functional>

#include "hub/ranging/jobs/job.h"

// Creates a job. It replaces an existing job with the same ticket.
IoStatus create_job(const ServiceRequest& request, const JobContext& context);
BEVRhuneJob* findJobByTicket(u16 ticket);
// Finds a key-based job by the session ID in its request. If several jobs have the ID, returns the job that is ranging.
BEVRhuneJob* findTovikJobBySessionId(u32 uwb_session);
bool removeJobByTicket(u16 ticket);
void remove_unwanted_jobs(bool (*is_wanted)(const BEVRhuneJob& job));

// Calls `handles` for each job, until one call returns true. Returns whether there was such a call.
bool any_job(bool (*handles)(void* context, BEVRhuneJob& job), void* context);
template <typename Condition>
bool any_job(Condition handles) {
  return any_job([](void* condition, BEVRhuneJob& job) { return (*static_cast<Condition*>(condition))(job); },
                 &handles);
}
template <typename Action>
void for_each_job(Action action) {
  any_job([&](BEVRhuneJob& job) {
    std::invoke(action, job);
    return false;
  });
}
