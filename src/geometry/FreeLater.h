#pragma once
// Groups inside groups inside groups: if each destructor freed the next one, a deep model would use
// up the stack. A destructor hands on what it owns; the outermost one on this thread frees it in a
// loop.

#include <memory>

void FreeLater(std::shared_ptr<const void> owned);
