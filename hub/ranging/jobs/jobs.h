// All jobs that there are.
#pragma once
#include "hub/ranging/jobs/job.h"

// A job with the same ticket makes room for the new one.
IoStatus create_job(const ServiceRequest& request, const JobSetting& setting);
BEVRhuneJob* findJobByTicket(u16 ticket);
BEVRhuneJob* find_job_by_key(u32 uwb_session);  // the key's number of the session
bool removeJobByTicket(u16 ticket);
void remove_jobs(bool (*is_wanted)(const BEVRhuneJob& job));
// Stops at the first one for which it is true.
void for_each_job(bool (*action)(void* context, BEVRhuneJob& job), void* context);
