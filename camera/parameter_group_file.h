// Functions for the names of parameter groups, and for the binary form in which groups are saved in files and in the
// settings. Programs that call the camera libraries don't need these functions.
#pragma once
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "camera/parameter_group.h"

// Returns the record that stands for a missing group: all its bytes are zero, unlike those of a new PgtRecord.
PgtRecord pgt_no_record();
std::u16string_view pgt_name(const PgtRecord&);
void pgt_set_name(PgtRecord&, std::u16string_view name);

std::vector<uint8_t> pgt_build_blob(std::span<const PgtRecord> records, std::u16string_view product);
// Reads the groups, and converts older layouts. Returns 0, kPgtFormat or kPgtProduct; `out` changes only if the result
// is 0. Settings may be out of range: the camera limits them when it applies a group.
int pgt_parse_blob(std::span<const uint8_t> blob, std::u16string_view product, std::vector<PgtRecord>& out);
