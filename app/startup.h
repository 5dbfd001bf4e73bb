// Start and end of the application around its main frame. Each is called once in a process, in this order.
#pragma once
#include <QStringList>
#include <string>

class CMainFrame;

// Before the main frame exists: configuration, language, settings, the user's files, all modules. What can't be read is
// told to the user, and its defaults hold. `astronomy` wins over the configuration's mode.
void start_application(const std::string& config_file, bool astronomy);
// Shows the frame; once it has its size, the modules hear of it and the files open.
void show_application(CMainFrame&, const QStringList& paths);
void stop_application();  // after the main frame is gone: panes hand over their column widths while they go
