// The settings behind app_state.h and capture_names.h that other folders write. load_app_state() reads them at start.
#pragma once
#include "app/base/app_state.h"
#include "app/base/setting.h"

inline constexpr Setting<bool> kCelsius{"Settings", "Centigrade", true};
inline constexpr Setting<bool> kHEndPoints{"Settings", "EndPoint"};

inline constexpr Setting<GridMode> kGridMode{"Ruler", "Grid", GridMode::None, GridMode::Manual};
inline constexpr Setting<GridStyle> kGridStyle{"Ruler", "GridStyle", GridStyle::Solid, GridStyle{INT_MAX}};
inline constexpr Setting<int> kGridColour{"Ruler", "clrGrid", 0x808080}, kReticuleColour{"Ruler", "clrReticule", 255};

// Stored is the place among those that the mode offers.
template <>
struct Setting<SubFolder> {
  std::string_view section, name;
  SubFolder otherwise;

  SubFolder read() const;
  void write(SubFolder) const;
};

// Time-lapses and trigger sequences of microscope mode, and quick saves.
inline constexpr Setting<QString> kAutoFolder{"Auto", "Path"}, kQuickSaveFolder{"QuickSave", "Path"};
inline constexpr Setting<SubFolder> kAutoSubdir{"Auto", "Subdir", SubFolder::None};
inline constexpr Setting<bool> kQuickRename{"QuickSave", "ShowRenameDlg"};
inline constexpr Setting<bool> kSequencesSaved{"SequenceOptions", "seqmode"};

// Recordings.
inline constexpr Setting<QString> kRecordFolder{"Record", "Path"}, kRecordTitle{"Record", "Title"};
inline constexpr Setting<SubFolder> kRecordSubdir{"Record", "Subdir", SubFolder::DateTarget};
inline constexpr Setting<NameFormat> kRecordFormat{"Record", "Format", NameFormat::Number, NameFormat::Number};
inline constexpr Setting<RecordContainer> kRecordExt{"Record", "Ext", RecordContainer::Ser, RecordContainer::Avi};
inline constexpr Setting<bool> kRecordRename{"Record", "ShowRenameDlg"};
inline constexpr Setting<bool> kLimitTimeOn{"Record", "bLimitTime"}, kLimitFrameOn{"Record", "bLimitFrame"};
inline constexpr Setting<int> kLimitTime{"Record", "LimitTime", 60, 1, 36000};
inline constexpr Setting<int> kLimitFrame{"Record", "LimitFrame", 1000, 1, 1000000};

// Time-lapses of astronomy mode.
inline constexpr Setting<QString> kAstroFolder{"Autoastro", "Path"};
inline constexpr Setting<SubFolder> kAstroSubdir{"Autoastro", "Subdir", SubFolder::DateTarget};
inline constexpr Setting<bool> kAstroCaptureAll{"Autoastro", "AutoastroAll"};
inline constexpr Setting<bool> kAstroLimitOn{"Autoastro", "bAutoastroTimes", true};
inline constexpr Setting<int> kAstroTimes{"Autoastro", "AutoastroTimes", 100, 1, 99999, kAsUnsigned};
inline constexpr Setting<int> kAstroInterval{"Autoastro", "AutoastroInteval", 6, 1, 3600, kAsUnsigned};

// Which data go into saved files: this section's names are those of metadata_keys().
inline constexpr char kMetadataSection[] = "Metadata";
