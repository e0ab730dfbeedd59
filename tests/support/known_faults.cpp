// Faults of libraries that are not ours to mend; the sanitizers ask for them by these names.
extern "C" const char *__lsan_default_suppressions();
extern "C" const char *__lsan_default_suppressions()
{
    return "leak:libfontconfig\n"; // while it reads its configuration
}

extern "C" const char *__tsan_default_suppressions();
extern "C" const char *__tsan_default_suppressions()
{
    return "mutex:libX11\n"; // when the server is gone
}
