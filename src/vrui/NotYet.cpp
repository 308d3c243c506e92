// Stands in for the dialog with all settings.

#include "core/NotYet.h"
#include "vrui/SettingsDialog.h"

void SettingsDialog::Open(Controller&, SettingsPage)
{
    NotYet("the settings dialog");
}
