// How the work of a tool on OpenCV has ended.
#pragma once

enum ToolStatus : int { kToolDone = 0, kToolFailed = -1, kToolNoMemory = -2 };
