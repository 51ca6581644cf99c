// Text import and export, for the result tables of cursors.
#pragma once

// For the start of the system: cursors can import and export text from now on.
void InitText();
