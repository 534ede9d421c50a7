#include "kernel/host/endpoint.h"

constinit const KSQ_endpoint_record KSQ_platform_mbi_config[] = {
    {KSQ_EP_MANAGEMENT, 8, 1, "management-ep"},
    {KSQ_EP_CRASHLOG, 8, 1, "crashlog-ep"},
    {KSQ_EP_SYSLOG, 129, 1, "syslog-ep"},
    {KSQ_EP_KDEBUG, 64, 1, "kdebug-ep"},
    {KSQ_EP_REPORT, 8, 1, "report-ep"},
    {55, 8, 1, "gxv-link"},
    {32, 8, 1, "system-ep"},
    {33, 8, 1, "test-ep"},
    {34, 8, 1, "pyxexpert-ep"},
    {35, 8, 1, "disp0-ep"},
    {36, 8, 1, "pyxav-controller-ep"},
    {37, 8, 1, "pyxav-power-ep"},
    {38, 8, 1, "pyxav-sac-ep"},
    {39, 8, 1, "pyxav-device-ep"},
    {40, 8, 1, "pyxav-service-ep"},
    {41, 8, 1, "pyxav-interface-ep"},
    {42, 8, 1, "ltqservice-ep"},
    {},
};
