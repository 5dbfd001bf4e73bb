// Small dialogs that ask for one of a few values: bits per pixel, a colour channel.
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

extern const ChoiceDlg CClrQuantDlg;  // a new depth: 24, 8, 4 or 1 bits
extern const ChoiceDlg CColorDlg;     // a DibChannel: red, green or blue

// The value chosen; nothing when cancelled. `present` is checked at first, if it is among them.
std::optional<int> ask_choice(QWidget* parent, const ChoiceDlg&, int present);
