// Functions to create, find and remove ranging jobs.
#pragma once
#include "hub/ranging/jobs/job.h"

// Creates a job. It replaces an existing job with the same ticket.
IoStatus create_job(const ServiceRequest& request, const JobContext& context);
BEVRhuneJob* findJobByTicket(u16 ticket);
// Finds a key-based job by the session ID in its request. If several jobs have the ID, returns the job that is ranging.
BEVRhuneJob* findTovikJobBySessionId(u32 uwb_session);
bool removeJobByTicket(u16 ticket);
void remove_unwanted_jobs(bool (*is_wanted)(const BEVRhuneJob& job));
// Calls `action` for each job, until it returns true.
void for_each_job(bool (*action)(void* context, BEVRhuneJob& job), void* context);
