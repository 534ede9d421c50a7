// The framework around a service in unit tests: real run loops on the kernel's real threads, all services that the test
// defines, and an endpoint that keeps what they tell their host. Its first lines:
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

// Once for all tests of a program: every service is started and connected to the endpoint. The test is a thread above the
// main run loop.
void native_start_services();
void native_run_for(u64 microseconds);  // the services do what they want to do in this time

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
