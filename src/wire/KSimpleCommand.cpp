/*
 * Defines the factories of KSimpleCommand through one macro, which makes a new record on each
 * call.
 */
#include "wire/KSimpleCommand.h"

// The function's name, turned into text by #name, is the command that is sent, so renaming a
// function changes the record.
#define SIMPLE_COMMAND(name)                                                                       \
    KSimpleCommand::New KSimpleCommand::name()                                                     \
    {                                                                                              \
        return NewRecord<KSimpleCommand>(#name);                                                   \
    }

// A further command needs a line here and a declaration of the same name in the class.
SIMPLE_COMMAND(edit_save_old_selection)
SIMPLE_COMMAND(edit_delete)
SIMPLE_COMMAND(edit_reverse)
SIMPLE_COMMAND(edit_make_component)
SIMPLE_COMMAND(edit_make_group)
SIMPLE_COMMAND(edit_was_from_back)
SIMPLE_COMMAND(edit_pick_last_copied_entities)
SIMPLE_COMMAND(edit_hide)
SIMPLE_COMMAND(edit_unhide_all)
SIMPLE_COMMAND(edit_clipboard_cut)
SIMPLE_COMMAND(edit_clipboard_paste_in_place)
SIMPLE_COMMAND(edit_explode_curve)
SIMPLE_COMMAND(edit_turn_group_into_component)
SIMPLE_COMMAND(edit_unlock_group)
SIMPLE_COMMAND(edit_lock_group)
SIMPLE_COMMAND(edit_intersect)
SIMPLE_COMMAND(edit_make_unique)
