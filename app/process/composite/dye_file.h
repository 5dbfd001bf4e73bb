// The list of fluorescent dyes and its ".dye" file. The factory's copy lies beside the program, the user's in the data
// folder.
//
// A header line, then a line for each dye (emission, excitation, red, green, blue and name, with tabs between them),
// then five times -1.
#pragma once
#include <QByteArray>
#include <QString>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "platform/types.h"

struct DyeRecord {
  QString name;
  int excitation = 546, emission = 647;  // nm
  ColorRef colour = make_color(255, 0, 0);
  bool operator==(const DyeRecord&) const = default;
};

struct DyeList {
  QByteArray header = "Emission\tExcitation\tRed\tGreen\tBlue\tName";  // free text, without its line end
  std::vector<DyeRecord> dyes;                                         // in the order of their names
  bool complete = false;                                               // the file had its end line

  int insert(DyeRecord);  // gives its place
};

// Lines that are no dye are left out. Names are UTF-8, or else Latin-1.
DyeList parse_dyes(std::span<const uint8_t> file);

bool dye_file_exists();                      // one of the two
std::optional<DyeList> read_factory_dyes();  // nothing: the file does not open
std::optional<DyeList> read_dyes();          // the user's, or else the factory's; never a message
std::optional<DyeList> read_dyes_to_edit();  // likewise, but a user's file that gives nothing is put aside, and told
void write_dyes(const DyeList&);             // the user's copy; tells the user when that fails
