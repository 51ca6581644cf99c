// For tests.
#pragma once

#include "db/kernel/base/error.h"

// The code of the error that the call throws, 0 if there is none.
template <class Call>
i32 CodeOf(Call call) {
  try {
    call();
  } catch (const xFBL_Exception& error) {
    return error.GetCode();
  }
  return 0;
}
