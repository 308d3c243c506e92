#pragma once
// Listeners for switches that change one option: for this run, and in its preference.

#include <functional>
#include <string>

#include "core/MessageBox.h"
#include "core/Options.h"
#include "engine/platform/Numbers.h"

inline std::function<void(bool)> Remembered(Option<bool>& option, std::string key,
                                            std::function<void()> then = {})
{
    return [&option, key = std::move(key), then = std::move(then)](bool on) {
        option.Set(on);
        MessageBox::WriteRegistryLazy(key, on ? "1" : "0");
        if (then)
            then();
    };
}
inline void Remember(Option<int>& option, const std::string& key, int value)
{
    option.Set(value);
    MessageBox::WriteRegistryLazy(key, engine::NumberText(double(value)));
}
