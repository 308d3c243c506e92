#pragma once
// Records to and from JSON, by their described fields.

#include <string>
#include <string_view>

#include <boost/describe.hpp>

#include "engine/platform/ByteReader.h"

namespace engine {

template <class R>
std::string ToJson(const R& record); // described fields, base class first
template <class R>
void FromJson(std::string_view text, R& record); // throws BadRecord

} // namespace engine
