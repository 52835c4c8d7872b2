#include "data/codecs/jpeg/TurboCodec.h"

#include <csetjmp>
#include <cstdio>
#include <cstdlib>

#include <jerror.h>
#include <jpeglib.h>

namespace {

// The library leaves a failed call by a jump to where it was entered. Between there and here nothing may need
// a destructor, so what must be freed lies in the codec objects below.
struct ErrorManager
{
    jpeg_error_mgr base;
    std::jmp_buf entry;
    bool damaged;
    char text[JMSG_LENGTH_MAX];
};

ErrorManager& ErrorsOf(j_common_ptr codec)
{
    return *reinterpret_cast<ErrorManager*>(codec->err);
}

void Leave(j_common_ptr codec)
{
    ErrorManager& errors = ErrorsOf(codec);
    errors.base.format_message(codec, errors.text);
    std::longjmp(errors.entry, 1);
}

// Warnings are numbered below 0. Some mean that pixels were made up.
void Note(j_common_ptr codec, int level)
{
    if (level >= 0)
        return;
    switch (codec->err->msg_code) {
    case JWRN_HIT_MARKER:
    case JWRN_HUFF_BAD_CODE:
    case JWRN_MUST_RESYNC:
        Leave(codec);
        break;
    default:
        break;
    }
}

void Prepare(ErrorManager& errors)
{
    jpeg_std_error(&errors.base);
    errors.base.error_exit = Leave;
    errors.base.emit_message = Note;
}

struct Decoder
{
    jpeg_decompress_struct info{};
    ErrorManager errors{};

    Decoder() { info.err = &errors.base; }
    ~Decoder() { jpeg_destroy_decompress(&info); }
};

struct Encoder
{
    jpeg_compress_struct info{};
    ErrorManager errors{};
    unsigned char* bytes = nullptr;
    unsigned long size = 0;

    Encoder() { info.err = &errors.base; }
    ~Encoder()
    {
        jpeg_destroy_compress(&info);
        std::free(bytes);
    }
};

bool Open(Decoder& decoder, const std::uint8_t* bytes, std::size_t size, bool isYcc)
{
    if (setjmp(decoder.errors.entry))
        return false;
    jpeg_create_decompress(&decoder.info);
    jpeg_mem_src(&decoder.info, bytes, size);
    jpeg_read_header(&decoder.info, TRUE);
    if (decoder.info.num_components == 3) {
        decoder.info.jpeg_color_space = isYcc ? JCS_YCbCr : JCS_RGB;
        decoder.info.out_color_space = JCS_RGB;
    }
    return jpeg_start_decompress(&decoder.info);
}

bool ReadRows(Decoder& decoder, std::uint8_t* target, std::size_t rowSize)
{
    if (setjmp(decoder.errors.entry))
        return false;
    while (decoder.info.output_scanline < decoder.info.output_height) {
        JSAMPROW row = target + rowSize * decoder.info.output_scanline;
        jpeg_read_scanlines(&decoder.info, &row, 1);
    }
    return true;
}

bool Write(Encoder& encoder, const std::uint8_t* pixels, const PixelDescription& layout, int quality)
{
    if (setjmp(encoder.errors.entry))
        return false;
    jpeg_compress_struct& info = encoder.info;
    jpeg_create_compress(&info);
    info.image_width = layout.columns;
    info.image_height = layout.rows;
    info.input_components = layout.samplesPerPixel;
    info.in_color_space = layout.samplesPerPixel == 1 ? JCS_GRAYSCALE
        : layout.samplesPerPixel == 3                 ? JCS_RGB
                                                      : JCS_UNKNOWN;
    jpeg_set_defaults(&info);
    jpeg_set_colorspace(&info, info.in_color_space);
    jpeg_set_quality(&info, quality, TRUE);
    info.optimize_coding = TRUE;
    jpeg_mem_dest(&info, &encoder.bytes, &encoder.size);
    jpeg_start_compress(&info, TRUE);
    const std::size_t rowSize = static_cast<std::size_t>(layout.columns) * layout.samplesPerPixel;
    while (info.next_scanline < info.image_height) {
        auto* row = const_cast<JSAMPROW>(pixels + rowSize * info.next_scanline);
        jpeg_write_scanlines(&info, &row, 1);
    }
    jpeg_finish_compress(&info);
    return true;
}

}

DecodedPicture DecodeEightBits(ByteSpan stream, bool isYcc)
{
    Decoder decoder;
    Prepare(decoder.errors);
    if (!Open(decoder, stream.data(), stream.size(), isYcc))
        throw ECodecError(QString::fromLatin1(decoder.errors.text));

    DecodedPicture picture{
        DescribePicture(static_cast<int>(decoder.info.output_width),
            static_cast<int>(decoder.info.output_height), decoder.info.output_components, 8),
        {}};
    picture.pixels = std::make_shared<TPixelBlock>(picture.layout.FrameSize());
    picture.isExact = false;
    if (!ReadRows(decoder, picture.pixels->Bytes().data(), picture.pixels->Size() / picture.layout.rows))
        throw ECodecError(QString::fromLatin1(decoder.errors.text));
    return picture;
}

QByteArray EncodeEightBits(ByteSpan pixels, const PixelDescription& layout, int quality)
{
    Encoder encoder;
    Prepare(encoder.errors);
    if (!Write(encoder, pixels.data(), layout, quality))
        throw ECodecError(QString::fromLatin1(encoder.errors.text));
    return QByteArray(reinterpret_cast<const char*>(encoder.bytes), static_cast<qsizetype>(encoder.size));
}
