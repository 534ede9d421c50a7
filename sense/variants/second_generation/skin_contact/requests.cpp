// The requests that only the second generation's ferrane device answers.
#include "sense/skin_contact/contact/generation.h"
#include "sense/variants/second_generation/skin_contact/ratio.h"

static constexpr HidRequest kRequestTable[] = {{0x50, reads(contact_ratio), writes(contact_ratio)}};

constinit const HidRequests kFerraneRequests{kRequestTable, &kSharedFerraneRequests};
constinit const std::array<u8, kFerraneReportDescriptorSize> kFerraneReportDescriptor =
    ferrane_report_descriptor({0x90, 695});
