#pragma once
// How many faces and edges a definition holds, with all its subgroups: one that is placed twice
// counts twice. Kept by the definitions until something in them changes. Takes long for large ones,
// so a background thread counts them. Under the read lock.

#include "geometry/ComponentDefinition.h"

ComponentDefinition::CDefInfo CountContent(ComponentDefinition& cdef);
