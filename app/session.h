// The end of the session, by the desktop or by a signal.
#pragma once

class CMainFrame;

// SIGTERM, SIGINT and SIGHUP end the event loops in good order and without a question: nobody may be there to answer.
void end_on_signals();
// The desktop asks before it ends the session: changed images are saved, or the user stays.
void end_with_session(CMainFrame&);
