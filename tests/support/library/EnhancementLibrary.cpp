// Stands in for the enhancement library of another maker: it inverts pictures.

#include <cstdint>
#include <string_view>

extern "C" {

// Inverts 16-bit pictures behind a C interface and lets the caller provoke failures through the
// parameter path or the progress callback.
int CVIECreate(void** engine, int)
{
    static int instance;
    *engine = &instance;
    return 0;
}

int CVIESetParameterFile(void*, const char* path)
{
    // A path containing "broken" yields the error 9.
    return std::string_view(path).find("broken") == std::string_view::npos ? 0 : 9;
}

int CVIESetProgressCallback(void*, int (*progress)(double))
{
    return progress(0) == 1 ? 0 : 1;
}

int CVIEEnhance(
    void*, const std::uint16_t* source, std::uint16_t* destination, int width, int height, int, int, int)
{
    // The cast drops the high bits that promotion to int adds: 1 becomes 65534.
    for (int i = 0; i < width * height; ++i)
        destination[i] = static_cast<std::uint16_t>(~source[i]);
    return 0;
}

void CVSLImageLut() { }
}
