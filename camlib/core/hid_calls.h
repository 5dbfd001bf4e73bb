// The functions of hidapi through which the guide port reaches the USB guide adapter. Tests replace them by their own.
#pragma once
#include <hidapi.h>

struct HidCalls {
  decltype(&hid_open) open = hid_open;
  decltype(&hid_close) close = hid_close;
  decltype(&hid_write) write = hid_write;
  decltype(&hid_get_input_report) get_input_report = hid_get_input_report;
};
inline HidCalls hid_calls;
