// Small dialogs that ask the user to choose one of a few values: bits per pixel, or a colour channel.
#pragma once
#include <optional>
#include <span>

class QWidget;

struct Choice {
  const char* name;
  int value;
};
struct ChoiceDlg {
  const char* texts;
  std::span<const Choice> choices;
};

extern const ChoiceDlg CClrQuantDlg;  // chooses a new depth: 24, 8, 4 or 1 bits
extern const ChoiceDlg CColorDlg;     // chooses a DibChannel: red, green or blue

// Returns the chosen value, or nothing if the user has cancelled. At first the button for `present` is selected, if
// there is one.
std::optional<int> ask_choice(QWidget* parent, const ChoiceDlg&, int present);
