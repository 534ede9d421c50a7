// All jobs that there are.
#pragma once
#include "hub/ranging/jobs/job.h"

// A job with the same ticket makes room for the new one.
IoStatus create_job(const ServiceRequest& request, const JobSetting& setting);
BEVRhuneJob* findJobByTicket(u16 ticket);
BEVRhuneJob* findTovikJobBySessionId(u32 uwb_session);  // the number of its key
bool removeJobByTicket(u16 ticket);
void remove_jobs(bool (*is_wanted)(const BEVRhuneJob& job));
// Stops at the first one for which it is true.
void for_each_job(bool (*action)(void* context, BEVRhuneJob& job), void* context);
