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

// Where there is no display: runs frames until the model is there, and saves a picture of it.
// Throws when it doesn't come.
bool SaveDemoPicture(const char* file);
