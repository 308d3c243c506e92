#pragma once
// A list of lines as a world-space popup. Nothing in the program opens one yet: tools open a
// PopupMenu instead.

#include "vrui/Dialog.h"

class Menu {
public:
    struct Item {
        std::string text;
        std::function<void()> onClick;
    };
    std::vector<Item> menu_items;

    void Add(Item item) { menu_items.push_back(std::move(item)); }
    Item& Add(std::string text, std::function<void()> onClick)
    {
        return menu_items.emplace_back(std::move(text), std::move(onClick));
    }
    auto begin() const { return menu_items.begin(); }
    auto end() const { return menu_items.end(); }

    // None when the call closed the menu instead.
    engine::Ref<Dialog> MakePopup(Controller& controller,
                                  engine::Ref<engine::Object> requester = {}) const;
    engine::Ref<Dialog> CreateDialog() const;

private:
    static uint64_t NewKey();
    uint64_t key = NewKey(); // of this menu, among all who ask for popups
};
