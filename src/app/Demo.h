#pragma once
// For newcomers: a desktop that streams a small town into the program, so that there is something
// to see without a modeller.

class DemoDesktop { // a process of its own, quorvane-peer; ends with this object
public:
    explicit DemoDesktop(int port);
    ~DemoDesktop();
    DemoDesktop(const DemoDesktop&) = delete;

private:
    int process;
};

// With a display: once the model is there, moves the window's camera to where all of it can be
// seen. With a headset nobody can be moved: the model comes, and stands before the person.
void LookAtDemo();
// Where there is no display: runs frames until the model is there, and saves a picture of it.
// Throws when it doesn't come.
bool SaveDemoPicture(const char* file);
