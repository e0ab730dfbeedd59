// Leaks of libraries that are not ours to mend; the address sanitizer asks for them by this name.
extern "C" const char *__lsan_default_suppressions();
extern "C" const char *__lsan_default_suppressions()
{
    return "leak:libfontconfig\n"; // while it reads its configuration
}
