// Linked into every test program and quorvane-stage: what the checkers leave out.

extern "C" const char* __tsan_default_suppressions()
{
    return "race:swrast_dri.so\n"; // the software rasteriser's own threads
}

// Up to GCC 13 the search for leaks takes some blocks of thread-local memory for older ones, reads
// beside them, and crashes after a test that has passed.
extern "C" const char* __asan_default_options()
{
    return "intercept_tls_get_addr=0";
}
