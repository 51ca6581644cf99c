// The formulas of calculated fields, for the kernel.
#pragma once

// Tells the kernel how to compile formulas. For the start of the system, before a database is
// opened: a field whose formula can't be compiled is NULL for every record.
void InitFormulas();
