// Environment for unit tests of services: real run loops on the kernel's real threads, all services that the test
// defines, and an endpoint that records their reports. A test begins like this:
//
//   constinit Played accelerometer;
//   SERVICE(bmi284_accelerometer, accelerometer);
//   ...
//   native_start_services();
//   HMX_service_set_property(HMX_service_find_by_name("accel"), kReportInterval, bytes_of(u32{10'000}), this);
//   native_run_for(50'000);
//   EXPECT_EQ(native_reports.size(), 5u);
#pragma once
// needs: hub/native hub/framework/services hub/framework/run_loops
#include <string>
#include <vector>

#include "hub/framework/services/reports.h"

// Starts every service and connects it to the endpoint. Must be called once in a test program. The test becomes a
// thread with a higher priority than the main run loop.
void native_start_services();
void native_run_for(u64 microseconds);  // lets the services run for this time

struct NativeReport {
  std::string service;
  HMX_report_header header;
  std::vector<std::byte> payload;
  u32 flags;

  template <typename T>
  T as() const {
    return Reader(payload).read<T>();
  }
};
extern std::vector<NativeReport> native_reports;
extern std::vector<std::string> native_log;  // lines of the system log
