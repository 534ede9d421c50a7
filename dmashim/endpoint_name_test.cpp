#include <gtest/gtest.h>

#include "dmashim/host_endpoint.h"

TEST(EndpointName, ContainsDeviceNumberAndDirection) {
  const struct {
    u32 index;
    const char* name;
  } cases[] = {{0, "Control"},       {1, "Unknown"},      {3, "Perf"},
               {6, "BEV_MCA0_TX"},   {13, "BEV_MCA3_RX"}, {24, "SPI2_TX"},
               {25, "SPI2_RX"},      {59, "MCA9_RX"},     {77, "UART8_RX"},
               {91, "PDM0_RX"},      {101, "Unknown"},    {108, "DPA4_TX"},
               {109, "Unknown"},     {122, "MCA11_TX"},   {165, "BEV_KROV12_RX"},
               {211, "BEV_PDM0_RX"}, {219, "Unknown"},    {220, "Out Of Range"}};
  for (const auto& [index, name] : cases) EXPECT_STREQ(EndpointName(index).text, name) << index;
}
