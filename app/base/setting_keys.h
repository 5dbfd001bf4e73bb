// The user's settings that code in more than one source folder needs. For the main thread only.
#pragma once
#include <span>

#include "app/base/app_state.h"
#include "app/base/setting.h"

// The values of these enums are stored, so they must not change.
enum class NameFormat { ShortTime, Time, ShortDashedTime, DashedTime, Number };
enum class RecordContainer { Ser, Avi };

// The sub-folders of captures, below their base folder. Date is one folder for each day, Days is a path of year, month
// and day. Settings store an index into subfolder_schemes(), the list that the running mode offers.
enum class SubFolder { None, Target, Date, Days, TargetDate, TargetDays, DateTarget, DaysTarget };
std::span<const SubFolder> subfolder_schemes();

template <>
struct Setting<SubFolder> {
  std::string_view section, name;
  SubFolder otherwise;

  SubFolder read() const;
  void write(SubFolder) const;
};

// Whether temperatures are shown in Celsius, or else in Fahrenheit.
inline constexpr Setting<bool> kCelsius{"Settings", "Centigrade", true};
// Whether the first camera opens when the program starts. The default is in CScopeApp, since the configuration sets it.
inline constexpr Setting<bool> kOpenCamera{"Settings", "OpenCamera"};
// The folder that the user chose last, in any file dialog.
inline constexpr Setting<QString> kFolderUsedLast{"Settings", "LastFolder"};

// The colour of the marks that aim a telescope.
inline constexpr Setting<int> kReticuleColour{"Ruler", "clrReticule", 255};

// How captured images are named. capture_names.h has the functions that make the names.
inline constexpr Setting<QString> kPrefix{"titleext", "title"}, kExtension{"titleext", "ext"};
inline constexpr Setting<NameFormat> kNameFormat{"Auto", "filenameFormat", NameFormat::Number, NameFormat::Number};

// These settings are for time-lapses and trigger sequences of microscope mode, and for quick saves.
inline constexpr Setting<QString> kAutoFolder{"Auto", "Path"}, kQuickSaveFolder{"QuickSave", "Path"};
inline constexpr Setting<SubFolder> kAutoSubdir{"Auto", "Subdir", SubFolder::None};
inline constexpr Setting<bool> kQuickRename{"QuickSave", "ShowRenameDlg"};
// Whether frames of a sequence are saved; if not, each frame opens in a window.
inline constexpr Setting<bool> kSequencesSaved{"SequenceOptions", "seqmode"};

// These settings are for recordings.
inline constexpr Setting<QString> kRecordFolder{"Record", "Path"}, kRecordTitle{"Record", "Title"};
inline constexpr Setting<SubFolder> kRecordSubdir{"Record", "Subdir", SubFolder::DateTarget};
inline constexpr Setting<NameFormat> kRecordFormat{"Record", "Format", NameFormat::Number, NameFormat::Number};
inline constexpr Setting<RecordContainer> kRecordExt{"Record", "Ext", RecordContainer::Ser, RecordContainer::Avi};
inline constexpr Setting<bool> kRecordRename{"Record", "ShowRenameDlg"};
inline constexpr Setting<bool> kLimitTimeOn{"Record", "bLimitTime"}, kLimitFrameOn{"Record", "bLimitFrame"};
inline constexpr Setting<int> kLimitTime{"Record", "LimitTime", 60, 1, 36000};  // in seconds
inline constexpr Setting<int> kLimitFrame{"Record", "LimitFrame", 1000, 1, 1000000};

// These settings are for time-lapses of astronomy mode.
inline constexpr Setting<QString> kAstroFolder{"Autoastro", "Path"};
inline constexpr Setting<SubFolder> kAstroSubdir{"Autoastro", "Subdir", SubFolder::DateTarget};
inline constexpr Setting<bool> kAstroCaptureAll{"Autoastro", "AutoastroAll"};
inline constexpr Setting<bool> kAstroLimitOn{"Autoastro", "bAutoastroTimes", true};
inline constexpr Setting<int> kAstroTimes{"Autoastro", "AutoastroTimes", 100, 1, 99999, kAsUnsigned};
inline constexpr Setting<int> kAstroInterval{"Autoastro", "AutoastroInteval", 6, 1, 3600, kAsUnsigned};  // in seconds

// This section stores which capture information the user wants in saved files, and the texts that the user has typed
// for it, such as a copyright notice. See MetadataKey.
inline constexpr char kMetadataSection[] = "Metadata";
