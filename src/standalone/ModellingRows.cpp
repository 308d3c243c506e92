// What the commands that shape the model do with their records. A record without a row is refused
// as "not implemented".

#include "standalone/OpEditor.h"

const OpEditor::Rows& ModellingRows()
{
    static const OpEditor::Rows rows;
    return rows;
}
