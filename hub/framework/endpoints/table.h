// All endpoints of the image, in the order in which they are opened.
#pragma once
#include "hub/framework/endpoints/interrupt_endpoint.h"
#include "hub/framework/endpoints/mailbox_endpoint.h"

std::span<HMXEndpoint* const> all_endpoints();
void send_all_stored_reports();                                            // the DRAM must be accessible
HMXEndpoint* HMX_endpoint_find(EndpointKind kind, std::string_view name);  // null if there is none

// Lets all endpoints try again soon to send stored reports or answers that did not fit, because the other side does not
// notify the image when it has read. Can be called from any thread.
void HMX_schedule_report_retry();

void _hmx_endpoints_init();  // makes the endpoints available
// Opens the endpoints one after another; each waits for the other side's answer.
void _hmx_endpoints_attach_services();

// Run loop of the links to the sensing coprocessor. That coprocessor requests power for its DMA through these links. On
// the main run loop, these requests would have to wait while a sensor is being served.
extern RunLoop HMX_sensing_runloop;

extern InterruptSharedMemoryEndpoint controller_endpoint;  // "smc"
extern MailboxSharedMemoryEndpoint display_endpoint;       // "pyx"
// Memory that the host provides through "pyx-control" before the display's link is started.
extern EndpointSharedMemoryAllocator display_memory;

// The endpoint "pelmo-bluetooth". Only an image with the file that implements it has this endpoint. That file defines
// it like this:
//
//   constinit BluetoothEndpoint endpoint;
//   constinit HMXEndpoint* const bluetooth_endpoint = &endpoint;
extern HMXEndpoint* const bluetooth_endpoint;
