/*
 * Offers one static factory per command, each giving a new record whose single JSON field is cmd.
 * The struct itself stays abstract, because ToJson is added by NewRecord.
 */
#pragma once
// Records that say nothing but their command.

#include <memory>
#include <string>

#include "wire/KBase.h"

struct KSimpleCommand : KBase {
    std::string cmd;

    KSimpleCommand() = default;
    // NewRecord's inner class inherits this constructor, which is how the command's text gets from
    // the factory into cmd.
    explicit KSimpleCommand(std::string cmd) : cmd(std::move(cmd)) {}

    using New = std::shared_ptr<KSimpleCommand>;
    static New edit_save_old_selection();
    static New edit_delete();
    static New edit_reverse();
    static New edit_make_component();
    static New edit_make_group();
    static New edit_was_from_back();
    static New edit_pick_last_copied_entities();
    static New edit_hide();
    static New edit_unhide_all();
    static New edit_clipboard_cut();
    static New edit_clipboard_paste_in_place();
    static New edit_explode_curve();
    static New edit_turn_group_into_component();
    static New edit_unlock_group();
    static New edit_lock_group();
    static New edit_intersect();
    static New edit_make_unique();
};
BOOST_DESCRIBE_STRUCT(KSimpleCommand, (KBase), (cmd))
