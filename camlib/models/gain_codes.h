// Functions that return the gain codes of sensors and front ends, for gains in percent (100 = unity).
#pragma once
#include <cstdint>

// Sony sensors use the next five functions.
uint16_t gain_tenth_db(uint32_t percent);
uint16_t gain_third_db(uint32_t percent);  // counts in steps of 0.3 dB
uint16_t gain_offset_db(uint32_t percent);
uint16_t gain_reciprocal_a(uint32_t percent);
uint16_t gain_reciprocal_b(uint32_t percent);
// CCD cameras use the next two functions. The code stands for `percent` times the camera's own gain, which is given as
// `base` (in percent) or as `factor`. `fallback` is returned if `percent` isn't in 100..500.
uint16_t gain_usb2_ccd(uint32_t percent, int base, uint16_t fallback);
uint16_t gain_usb3_ccd(uint32_t percent, double factor);
// The functions below are for sensors without an FPGA. They stand in the order of the sensors' sizes.
uint16_t gain_0m3(uint32_t percent);
uint16_t gain_1m3(uint32_t percent);
uint16_t gain_e1m2(uint32_t percent);  // returns a step from 0 to 7
uint16_t gain_3m1(uint32_t percent);
uint16_t gain_usb3_3m1(uint32_t percent);
uint16_t gain_5m0(uint32_t percent);               // also serves the sensors of 4.9 megapixels
uint16_t calc_analog_gain_code(uint32_t percent);  // serves the sensors of 8 to 9.1 megapixels
uint16_t gain_9m8(uint32_t percent);               // also serves the sensors of 13.5 megapixels
uint16_t gain_16m2(uint32_t percent);
uint16_t gain_18m1(uint32_t percent, bool full_size);
