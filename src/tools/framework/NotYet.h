#pragma once
// What the tool frame still lacks; each says so in the log at its first use.

#include <string>

class Controller;
class PopupDialogCanvas;

bool CtrlIsOver(Controller& ctrl, const PopupDialogCanvas& canvas);
void AddDialogTool(PopupDialogCanvas& canvas);
void StartCustomizing();
void SetTextOnController(const std::string& text, float seconds);
