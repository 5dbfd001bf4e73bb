// Ends the program together with the desktop's session, or when a signal asks for that.
#pragma once

class CMainFrame;

// Makes SIGTERM, SIGINT and SIGHUP end the program in good order. No question is asked, since perhaps nobody is there
// to answer it.
void end_on_signals();
// Asks about changed images when the desktop is about to end the session. If the user cancels, the session goes on.
void end_with_session(CMainFrame&);
