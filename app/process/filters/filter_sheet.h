// The Filter command: a sheet of four pages. Apply and OK run the filter of the page in front on the whole picture, and
// each run adds an undo entry. Cancel takes nothing back.
#pragma once

class CScopeView;

void run_filter_sheet(CScopeView&);
