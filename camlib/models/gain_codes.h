// The gain codes of sensors and front ends, for gains in percent (100 = unity).
#pragma once
#include <cstdint>

// Sony sensors
uint16_t gain_tenth_db(uint32_t percent);
uint16_t gain_third_db(uint32_t percent);  // steps of 0.3 dB
uint16_t gain_offset_db(uint32_t percent);
uint16_t gain_reciprocal_a(uint32_t percent);
uint16_t gain_reciprocal_b(uint32_t percent);
// CCDs. base: the camera's own gain, in percent; fallback: for what lies above five times that.
uint16_t gain_usb2_ccd(uint32_t percent, int base, uint16_t fallback);
uint16_t gain_usb3_ccd(uint32_t percent, double factor);
// Sensors without an FPGA, by their size
uint16_t gain_0m3(uint32_t percent);
uint16_t gain_1m3(uint32_t percent);
uint16_t gain_e1m2(uint32_t percent);  // step 0 to 7
uint16_t gain_3m1(uint32_t percent);
uint16_t gain_usb3_3m1(uint32_t percent);
uint16_t gain_5m0(uint32_t percent);               // 4.9 MP too
uint16_t calc_analog_gain_code(uint32_t percent);  // 8 to 9.1 MP
uint16_t gain_9m8(uint32_t percent);               // 13.5 MP too
uint16_t gain_16m2(uint32_t percent);
uint16_t gain_18m1(uint32_t percent, bool full_size);
