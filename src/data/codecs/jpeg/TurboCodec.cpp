/*
 * Decodes, encodes and turns JPEG pictures through the C interface of libjpeg. Open, ReadRows,
 * Write and Turn make the library calls, each behind a setjmp of its own, and return false when
 * the library gives up; the functions at the end raise that as ECodecError with the library's
 * text. Decoder and Encoder own the library's objects and live in those outer functions, so they
 * are freed on each way out. Prepare has to run before the first library call, as it sets the
 * error handlers.
 */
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
    // Has to stay the first member: ErrorsOf casts a pointer to it into one to the whole struct.
    jpeg_error_mgr base;
    std::jmp_buf entry;
    bool isCutOff; // the stream ends without its end marker
    char text[JMSG_LENGTH_MAX];
};

// Holds only for codecs whose err points into an ErrorManager, as the constructors of Decoder and
// Encoder see to.
ErrorManager& ErrorsOf(j_common_ptr codec)
{
    return *reinterpret_cast<ErrorManager*>(codec->err);
}

// The library expects its error handler not to return. The text is formatted before the jump,
// because it is all that the caller learns about the reason.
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
    // The first three end the call as an error does. A missing end is only noted, and Turn decides
    // later whether it matters.
    switch (codec->err->msg_code) {
    case JWRN_HIT_MARKER:
    case JWRN_HUFF_BAD_CODE:
    case JWRN_MUST_RESYNC:
        Leave(codec);
        break;
    case JWRN_JPEG_EOF:
        ErrorsOf(codec).isCutOff = true;
        break;
    default:
        break;
    }
}

void Prepare(ErrorManager& errors)
{
    // Fills in all handlers, so the two of our own have to be set after it.
    jpeg_std_error(&errors.base);
    errors.base.error_exit = Leave;
    errors.base.emit_message = Note;
}

struct Decoder
{
    // Zeroed, so that the destructor finds nothing to release when the codec was never created.
    // Since info points to the errors beside it, the object must not be copied or moved.
    jpeg_decompress_struct info{};
    ErrorManager errors{};

    Decoder() { info.err = &errors.base; }
    ~Decoder() { jpeg_destroy_decompress(&info); }
};

struct Encoder
{
    jpeg_compress_struct info{};
    ErrorManager errors{};
    // The library allocates this with malloc in jpeg_mem_dest, hence the free below; null until
    // then.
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
    // The colour spaces can be set only between reading the header and starting. Setting them
    // overrules the library's own guess: with isYcc the samples are converted, otherwise they pass
    // through as RGB. Other numbers of components keep the library's choice.
    if (decoder.info.num_components == 3) {
        decoder.info.jpeg_color_space = isYcc ? JCS_YCbCr : JCS_RGB;
        decoder.info.out_color_space = JCS_RGB;
    }
    return jpeg_start_decompress(&decoder.info);
}

bool ReadRows(Decoder& decoder, std::uint8_t* target, std::size_t rowSize)
{
    // A new entry is needed here, because the one set in Open died when that function returned.
    if (setjmp(decoder.errors.entry))
        return false;
    // The library counts output_scanline up itself with each row it delivers.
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
    // Needs the input components and colour space from above, and sets a quality of its own, so
    // the wanted one comes after it.
    jpeg_set_defaults(&info);
    // The defaults would turn RGB into YCbCr with coarser colours. Naming the input space again
    // stores the components as they are, all sampled alike.
    jpeg_set_colorspace(&info, info.in_color_space);
    jpeg_set_quality(&info, quality, TRUE);
    info.optimize_coding = TRUE;
    jpeg_mem_dest(&info, &encoder.bytes, &encoder.size);
    jpeg_start_compress(&info, TRUE);
    const std::size_t rowSize = static_cast<std::size_t>(layout.columns) * layout.samplesPerPixel;
    while (info.next_scanline < info.image_height) {
        // The library's row type has no const, but the rows are only read.
        auto* row = const_cast<JSAMPROW>(pixels + rowSize * info.next_scanline);
        jpeg_write_scanlines(&info, &row, 1);
    }
    // Writes what is left and sets the final pointer and size; before it they don't describe a
    // whole stream.
    jpeg_finish_compress(&info);
    return true;
}

// First rows and columns are exchanged, or not, then the sides.
struct BlockTurn
{
    bool isTransposed;
    bool isMirrored; // left and right
    bool isFlipped;  // top and bottom
};

// Turns the picture inside a block by its DCT coefficients, without decoding them. Both blocks
// must be different, since an exchange would read values already overwritten.
void TurnBlock(const JCOEF* from, JCOEF* to, const BlockTurn& turn)
{
    for (int row = 0; row < DCTSIZE; ++row)
        for (int column = 0; column < DCTSIZE; ++column) {
            const JCOEF value =
                turn.isTransposed ? from[column * DCTSIZE + row] : from[row * DCTSIZE + column];
            // Mirroring changes the sign of the odd horizontal frequencies, flipping that of the
            // odd vertical ones. With both, row 1 column 2 is negated, while row 1 column 1
            // changes twice and stays.
            const bool isNegative = (turn.isMirrored && column % 2 == 1) != (turn.isFlipped && row % 2 == 1);
            to[row * DCTSIZE + column] = static_cast<JCOEF>(isNegative ? -value : value);
        }
}

void TurnParameters(jpeg_compress_struct& info)
{
    std::swap(info.image_width, info.image_height);
    for (int i = 0; i < info.num_components; ++i)
        std::swap(info.comp_info[i].h_samp_factor, info.comp_info[i].v_samp_factor);
    // The steps have to move with their coefficients. Going over the tables and not the components
    // turns a shared table only once, and column < row swaps each pair only once.
    for (JQUANT_TBL* table : info.quant_tbl_ptrs)
        for (int row = 0; table && row < DCTSIZE; ++row)
            for (int column = 0; column < row; ++column)
                std::swap(table->quantval[row * DCTSIZE + column], table->quantval[column * DCTSIZE + row]);
}

// Whether the picture ends with whole blocks where it is turned over. Blocks that are only filled up have to
// stay at the right or lower side.
bool EndsWithBlocks(const jpeg_compress_struct& info, const BlockTurn& turn)
{
    // Takes the size and factors after the exchange, because the sides are turned after it. With
    // largest factors of 2 a unit is 16 pixels: a width of 640 can be mirrored, 600 can't.
    int columns = 1;
    int rows = 1;
    for (int i = 0; i < info.num_components; ++i) {
        columns = std::max(columns, info.comp_info[i].h_samp_factor);
        rows = std::max(rows, info.comp_info[i].v_samp_factor);
    }
    return (!turn.isMirrored || info.image_width % (columns * DCTSIZE) == 0)
        && (!turn.isFlipped || info.image_height % (rows * DCTSIZE) == 0);
}

void TurnBlocks(Decoder& decoder, Encoder& encoder, jvirt_barray_ptr from, jvirt_barray_ptr to,
    const jpeg_component_info& component, const BlockTurn& turn)
{
    const auto source = reinterpret_cast<j_common_ptr>(&decoder.info);
    const auto target = reinterpret_cast<j_common_ptr>(&encoder.info);
    JDIMENSION width = component.width_in_blocks;
    JDIMENSION height = component.height_in_blocks;
    // The component is the one of the source; from here on width and height are those of the
    // turned picture.
    if (turn.isTransposed)
        std::swap(width, height);
    for (JDIMENSION y = 0; y < height; ++y) { // the library wants the rows in their order
        const JBLOCKROW row = *target->mem->access_virt_barray(target, to, y, 1, TRUE);
        for (JDIMENSION x = 0; x < width; ++x) {
            JDIMENSION column = turn.isMirrored ? width - 1 - x : x;
            JDIMENSION line = turn.isFlipped ? height - 1 - y : y;
            if (turn.isTransposed)
                std::swap(column, line);
            // Source and target have memory managers of their own, so fetching a source row
            // doesn't invalidate the target row.
            TurnBlock((*source->mem->access_virt_barray(source, from, line, 1, FALSE))[column], row[x], turn);
        }
    }
}

// False when it fails; without any bytes when the picture can't be turned so.
bool Turn(Decoder& decoder, Encoder& encoder, ByteSpan stream, const BlockTurn& turn)
{
    // Either codec may fail, and each jumps to its own entry, so both are set before the first
    // call.
    if (setjmp(decoder.errors.entry) || setjmp(encoder.errors.entry))
        return false;
    jpeg_create_decompress(&decoder.info);
    jpeg_create_compress(&encoder.info);
    jpeg_mem_src(&decoder.info, stream.data(), stream.size());
    jpeg_read_header(&decoder.info, TRUE);
    // Each block takes a bit at least: a damaged header must not take all memory.
    constexpr std::size_t kMostPixelsOfByte = 8 * DCTSIZE2;
    // A byte allows 8 blocks of 64 pixels: 1000 bytes may stand for at most 512000 pixels. ERREXIT
    // ends in Leave and so makes this function return false.
    if (std::size_t{decoder.info.image_width} * decoder.info.image_height > stream.size() * kMostPixelsOfByte)
        ERREXIT(&decoder.info, JERR_WIDTH_OVERFLOW);
    jvirt_barray_ptr* const from = jpeg_read_coefficients(&decoder.info);
    // Without its end a progressive picture is only blurred.
    if (decoder.errors.isCutOff && decoder.info.progressive_mode)
        ERREXIT(&decoder.info, JERR_INPUT_EOF);
    jpeg_compress_struct& info = encoder.info;
    jpeg_copy_critical_parameters(&decoder.info, &info);
    if (turn.isTransposed)
        TurnParameters(info);
    // Nothing has been written yet, so the size is still 0 and the caller gets an empty array.
    if (!EndsWithBlocks(info, turn))
        return true;

    jvirt_barray_ptr to[MAX_COMPONENTS] = {};
    const auto target = reinterpret_cast<j_common_ptr>(&info);
    for (int i = 0; i < info.num_components; ++i) {
        const jpeg_component_info& component = decoder.info.comp_info[i];
        const jpeg_component_info& turned = info.comp_info[i];
        // Rounds up to whole units, because the library also writes the blocks that fill up the
        // last one: 5 blocks with a factor of 2 become 6.
        const auto upTo = [](JDIMENSION count, int factor) { return (count + factor - 1) / factor * factor; };
        // TRUE has the array zeroed, which covers the filling blocks that TurnBlocks doesn't
        // write.
        to[i] = target->mem->request_virt_barray(target, JPOOL_IMAGE, TRUE,
            upTo(turn.isTransposed ? component.height_in_blocks : component.width_in_blocks,
                turned.h_samp_factor),
            upTo(turn.isTransposed ? component.width_in_blocks : component.height_in_blocks,
                turned.v_samp_factor),
            turned.v_samp_factor);
    }
    // All arrays have to be requested before this call and can be accessed only after it.
    target->mem->realize_virt_arrays(target);
    for (int i = 0; i < info.num_components; ++i)
        TurnBlocks(decoder, encoder, from[i], to[i], decoder.info.comp_info[i], turn);

    info.optimize_coding = TRUE;
    jpeg_mem_dest(&info, &encoder.bytes, &encoder.size);
    // The coefficients are encoded only in jpeg_finish_compress, so the arrays, and the codec that
    // owns them, must last until then.
    jpeg_write_coefficients(&info, to);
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

    // The output size is known only once Open has started the decompression.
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
    // Copies the bytes, as the encoder frees its own on return.
    return QByteArray(reinterpret_cast<const char*>(encoder.bytes), static_cast<qsizetype>(encoder.size));
}

QByteArray TurnEightBits(ByteSpan stream, QImageIOHandler::Transformations turn)
{
    // Qt mirrors first and turns to the right then; here rows and columns are exchanged first.
    const bool isTurned = turn.testFlag(QImageIOHandler::TransformationRotate90);
    const bool isMirrored = turn.testFlag(QImageIOHandler::TransformationMirror);
    const bool isFlipped = turn.testFlag(QImageIOHandler::TransformationFlip);
    // A turn to the right alone is an exchange followed by mirroring, so flipping first cancels
    // that mirroring: rotate with flip is only an exchange. A mirroring before the turn becomes a
    // flip after it.
    const BlockTurn blocks{isTurned, isTurned ? !isFlipped : isMirrored, isTurned ? isMirrored : isFlipped};
    Decoder decoder;
    Encoder encoder;
    Prepare(decoder.errors);
    Prepare(encoder.errors);
    // Both texts begin empty, so the one that isn't belongs to the codec that failed.
    if (!Turn(decoder, encoder, stream, blocks))
        throw ECodecError(
            QString::fromLatin1(*decoder.errors.text ? decoder.errors.text : encoder.errors.text));
    return QByteArray(reinterpret_cast<const char*>(encoder.bytes), static_cast<qsizetype>(encoder.size));
}
