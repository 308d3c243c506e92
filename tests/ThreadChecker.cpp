// Linked into every test program and quorvane-stage: what the thread checker leaves out.

extern "C" const char* __tsan_default_suppressions()
{
    return "race:swrast_dri.so\n"; // the software rasteriser's own threads
}
