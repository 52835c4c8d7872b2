/*
 * Reads and writes JPEG 2000 pictures through OpenJPEG, with memory in place of files. Reading
 * takes the size from the header, holds it against the memory limit, and only then lets the
 * library decode; the result is one 32-bit array per component, which is checked and woven into
 * interleaved 8 or 16 bit samples. Writing goes the other way, from pixels to such arrays to a
 * growing byte array. JPEG2KImageReader does this for files and shifts signed samples to begin at
 * 0; its CheckFile must succeed before TryLoad.
 */
#include "data/codecs/Jpeg2000Codec.h"

#include "data/codecs/Colour.h"

#include <QFile>
#include <QThread>

#include <algorithm>
#include <bit>
#include <cstring>

#include <openjpeg.h>

namespace {

constexpr std::uint8_t kSignatureBox[] = {0, 0, 0, 12, 'j', 'P', ' ', ' '};
constexpr std::uint8_t kStartOfCodeStream[] = {0xFF, 0x4F, 0xFF, 0x51};
constexpr std::uint64_t kCodeStreamBox = 0x6A703263; // "jp2c"

template <std::size_t Size> bool BeginsWith(ByteSpan stream, const std::uint8_t (&bytes)[Size])
{
    return stream.size() >= Size && std::memcmp(stream.data(), bytes, Size) == 0;
}

std::uint64_t ReadNumber(ByteSpan stream, std::size_t position, int bytes)
{
    // Two comparisons, as the subtraction would wrap round for a position behind the end.
    // EStreamCutOff, unlike a plain ECodecError, makes ParseBegin fetch more bytes and try again.
    if (position > stream.size() || stream.size() - position < static_cast<std::size_t>(bytes))
        throw EStreamCutOff();
    std::uint64_t number = 0;
    for (int i = 0; i < bytes; ++i)
        number = number << 8 | stream[position + i];
    return number;
}

// Where the code stream begins. Its own bytes needn't be there yet.
std::size_t FindCodeStreamStart(ByteSpan stream)
{
    if (BeginsWith(stream, kStartOfCodeStream))
        return 0;
    if (!BeginsWith(stream, kSignatureBox))
        throw ECodecError(QStringLiteral("Not a JPEG 2000 file"));
    // Walks from box to box by their lengths. The signature box has 12 bytes, so the next one is
    // read at 12; if that has 20, the walk goes on at 32. Length 1 means that the real length
    // follows in 8 more bytes, which makes the header 16 bytes long instead of 8.
    for (std::size_t position = 0;;) {
        std::uint64_t length = ReadNumber(stream, position, 4);
        const std::uint64_t type = ReadNumber(stream, position + 4, 4);
        const std::size_t headerSize = length == 1 ? 16 : 8;
        if (type == kCodeStreamBox)
            return position + headerSize;
        if (length == 1)
            length = ReadNumber(stream, position + 8, 8);
        // With length 0 the loop would stay at the same box for ever, and any length below the
        // header's own size can't be true. Boxes of 4 GiB or more are refused as well.
        if (length < headerSize || length >> 32 != 0) // length 0: the box reaches to the end of the file
            throw ECodecError(QStringLiteral("The JPEG 2000 file holds no picture."));
        position += length;
    }
}

// Memory as the library's kind of stream.
class MemoryStream
{
public:
    explicit MemoryStream(ByteSpan source)
        : m_source(source)
        , m_stream(Make(OPJ_TRUE))
    {
    }
    MemoryStream()
        : m_stream(Make(OPJ_FALSE))
    {
    }

    opj_stream_t* Get() const { return m_stream.get(); }
    QByteArray TakeBytes() { return std::move(m_target); }

private:
    using Stream = std::unique_ptr<opj_stream_t, decltype(&opj_stream_destroy)>;

    // Gives the library this object's address for its callbacks, so a MemoryStream must stay where
    // it was built. For a target the length is 0, as m_source is empty then.
    Stream Make(OPJ_BOOL reads)
    {
        Stream stream(opj_stream_create(OPJ_J2K_STREAM_CHUNK_SIZE, reads), opj_stream_destroy);
        if (!stream)
            throw std::bad_alloc();
        opj_stream_set_user_data(stream.get(), this, nullptr);
        opj_stream_set_user_data_length(stream.get(), m_source.size());
        opj_stream_set_read_function(stream.get(), Read);
        opj_stream_set_write_function(stream.get(), Write);
        opj_stream_set_skip_function(stream.get(), Skip);
        opj_stream_set_seek_function(stream.get(), Seek);
        return stream;
    }

    static MemoryStream& Self(void* data) { return *static_cast<MemoryStream*>(data); }
    static OPJ_SIZE_T Read(void* target, OPJ_SIZE_T size, void* data)
    {
        MemoryStream& self = Self(data);
        // Skip and Seek set the position without a check, so it may lie behind the end; the
        // minimum keeps the difference from wrapping round.
        const std::size_t left = self.m_source.size() - std::min(self.m_position, self.m_source.size());
        // The library's sign for the end of the stream is -1, not 0.
        if (left == 0)
            return static_cast<OPJ_SIZE_T>(-1);
        const std::size_t taken = std::min(size, left);
        std::memcpy(target, self.m_source.data() + self.m_position, taken);
        self.m_position += taken;
        return taken;
    }
    static OPJ_SIZE_T Write(void* source, OPJ_SIZE_T size, void* data)
    {
        MemoryStream& self = Self(data);
        // The array grows only when a write passes its end, so bytes written after a Seek back
        // replace the old ones. The encoder needs that to fill in the length of the code stream
        // box once it is known.
        const auto end = static_cast<qsizetype>(self.m_position + size);
        if (end > self.m_target.size())
            self.m_target.resize(end);
        std::memcpy(self.m_target.data() + self.m_position, source, size);
        self.m_position += size;
        return size;
    }
    static OPJ_OFF_T Skip(OPJ_OFF_T size, void* data)
    {
        Self(data).m_position += size;
        return size;
    }
    static OPJ_BOOL Seek(OPJ_OFF_T position, void* data)
    {
        Self(data).m_position = position;
        return OPJ_TRUE;
    }

    ByteSpan m_source;
    QByteArray m_target;
    std::size_t m_position = 0;
    // Must stay the last member: Make uses m_source while the object is being built, and the
    // stream has to go before the data that its callbacks reach.
    Stream m_stream;
};

void KeepMessage(const char* text, void* data)
{
    *static_cast<QString*>(data) = QString::fromLatin1(text).trimmed();
}

using Codec = std::unique_ptr<opj_codec_t, decltype(&opj_destroy_codec)>;
using Image = std::unique_ptr<opj_image_t, decltype(&opj_image_destroy)>;

// The library counts the threads that help: a single one would work while the caller waits.
bool SetThreads(const Codec& codec, int threads)
{
    return opj_codec_set_threads(codec.get(), threads > 1 ? threads : 0);
}

Image Decode(ByteSpan stream, int threads)
{
    const Codec codec(
        opj_create_decompress(BeginsWith(stream, kSignatureBox) ? OPJ_CODEC_JP2 : OPJ_CODEC_J2K),
        opj_destroy_codec);
    QString message;
    opj_set_error_handler(codec.get(), KeepMessage, &message);
    opj_dparameters_t parameters;
    opj_set_default_decoder_parameters(&parameters);
    const MemoryStream source(stream);
    opj_image_t* image = nullptr;
    // The chain stops at the first failure. Its order is the one that the library asks for:
    // threads are set after the decoder's setup and before the header is read.
    const bool decoded = opj_setup_decoder(codec.get(), &parameters) && SetThreads(codec, threads)
        && opj_read_header(source.Get(), codec.get(), &image) && opj_decode(codec.get(), source.Get(), image);
    // Takes ownership before the check, so that a partly decoded image is freed when the exception
    // is thrown.
    Image result(image, opj_image_destroy);
    if (!decoded || !image)
        throw ECodecError(QStringLiteral("JPEG 2000 image decoding failed: ") + message);
    return result;
}

void RequireSupported(const opj_image_t& image)
{
    // ReadJPEG2KHeader looks at the precision of the first component only, so the others are
    // compared here. Components without data or size must not get through: in StoreComponent w - 1
    // or h - 1 would wrap round.
    const std::span components(image.comps, image.numcomps);
    if (components.size() != 1 && components.size() != 3)
        throw ECodecError(
            QStringLiteral("CheckIfValidJPEG2KProperties; Only 1, 3 pixels per sample are supported "
                           "(was = %1).")
                .arg(components.size()));
    for (const opj_image_comp_t& component : components) {
        if (component.prec != components[0].prec)
            throw ECodecError(
                QStringLiteral("CheckIfValidJPEG2KProperties; Images having components with different "
                               "length are not supported."));
        if (!component.data || component.w == 0 || component.h == 0 || component.prec < 1
            || component.prec > 16)
            throw ECodecError(QStringLiteral("The JPEG 2000 picture lacks a component."));
    }
    if (components.size() == 1
        && (image.color_space == OPJ_CLRSPC_SRGB || image.color_space == OPJ_CLRSPC_SYCC))
        throw ECodecError(
            QStringLiteral("CheckIfValidJPEG2KProperties; Image seems to have 1 component per pixel, "
                           "but should be >= 3."));
}

// Puts a component at its place in the pixels. Each sample of a coarser one fills several pixels.
template <class Sample>
void StoreComponent(const opj_image_comp_t& component, const PixelDescription& layout, Sample* target)
{
    const std::size_t step = layout.samplesPerPixel;
    for (int y = 0; y < layout.rows; ++y) {
        // A component may be coarser by dx and dy: with dx 2 the pixels 4 and 5 both take sample
        // 2. Where it is too short, the limit repeats its last row or column, so that nothing
        // behind its data is read.
        const std::size_t row = std::min<std::size_t>(y / component.dy, component.h - 1);
        const OPJ_INT32* source = component.data + row * component.w;
        if (component.dx == 1 && component.w >= static_cast<std::size_t>(layout.columns)) {
            for (int x = 0; x < layout.columns; ++x, target += step)
                *target = static_cast<Sample>(source[x]);
        } else {
            for (int x = 0; x < layout.columns; ++x, target += step)
                *target =
                    static_cast<Sample>(source[std::min<std::size_t>(x / component.dx, component.w - 1)]);
        }
    }
}

template <class Sample>
void StorePixels(const opj_image_t& image, const PixelDescription& layout, std::span<Sample> target)
{
    for (int i = 0; i < layout.samplesPerPixel; ++i)
        StoreComponent(image.comps[i], layout, target.data() + i);
    // The library has put Y, Cb and Cr in their order.
    if (layout.samplesPerPixel == 3 && image.color_space == OPJ_CLRSPC_SYCC)
        YbrToRgb(target, layout.bitsStored);
}

// Signed samples are raised to begin at 0, as a picture outside of DICOM has no other way to be shown.
void MakeUnsigned(DecodedPicture& picture)
{
    if (!picture.layout.isSigned)
        return;
    const int half = 1 << (picture.layout.bitsStored - 1);
    const auto raise = [half](auto samples) {
        // The sum relies on wrapping round. With 12 bits half is 2048: -2048 is stored as 63488
        // and gives 65536, which is 0 in 16 bits, while 2047 gives 4095.
        for (auto& sample : samples)
            sample = static_cast<std::remove_reference_t<decltype(sample)>>(sample + half);
    };
    if (picture.layout.BytesPerSample() == 1)
        raise(picture.pixels->Bytes());
    else
        raise(picture.pixels->Words());
    picture.layout.isSigned = false;
}

Image MakeImage(ByteSpan pixels, const PixelDescription& layout)
{
    std::vector<opj_image_cmptparm_t> parameters(layout.samplesPerPixel);
    for (opj_image_cmptparm_t& component : parameters) {
        component = {};
        component.dx = component.dy = 1;
        component.w = layout.columns;
        component.h = layout.rows;
        component.prec = layout.bitsStored;
        component.sgnd = layout.isSigned;
    }
    Image image(
        opj_image_create(layout.samplesPerPixel, parameters.data(), OPJ_CLRSPC_GRAY), opj_image_destroy);
    if (!image)
        throw ECodecError(QStringLiteral("Failed to create JPEG 2000 image struct for saving"));
    // opj_image_create sets up the components but not the area of the image, from which the
    // encoder takes the size.
    image->x1 = layout.columns;
    image->y1 = layout.rows;

    // Only the argument's type matters, as its value is overwritten: it decides whether the sign
    // is carried over into the library's 32-bit integers. memcpy copes with a source that isn't
    // aligned for 16 bits.
    const auto fill = [&](auto sample) {
        using Sample = decltype(sample);
        const std::size_t step = layout.samplesPerPixel;
        for (std::size_t component = 0; component < step; ++component) {
            const std::uint8_t* source = pixels.data() + component * sizeof(Sample);
            OPJ_INT32* target = image->comps[component].data;
            for (std::int64_t i = 0; i < layout.PixelCount(); ++i, source += step * sizeof(Sample)) {
                std::memcpy(&sample, source, sizeof sample);
                target[i] = sample;
            }
        }
    };
    if (layout.BytesPerSample() == 1)
        layout.isSigned ? fill(std::int8_t()) : fill(std::uint8_t());
    else
        layout.isSigned ? fill(std::int16_t()) : fill(std::uint16_t());
    return image;
}

// How much smaller than the pixels the stream may be; 0 keeps everything.
float CompressionRatio(int quality, const PixelDescription& layout)
{
    if (quality >= 100)
        return 0;
    // For 512 x 512 grey pixels and quality 90 the factor is 100 / (25 * 25) = 0.16, so the result
    // is 262144 / (41943 + 550), about 6.2. The fixed part weighs more in small pictures: 64 x 64
    // pixels give only about 3.4.
    const auto samples = static_cast<float>(layout.PixelCount() * layout.samplesPerPixel);
    const auto factor = static_cast<float>(100.0 / ((115.0 - quality) * (115.0 - quality)));
    return samples / (samples * factor + 550 + 142 * (layout.samplesPerPixel - 1));
}

}

std::optional<PixelDescription> ReadJPEG2KHeader(QIODevice& stream)
{
    try {
        // peek leaves the device's position alone, so the caller can still read the whole picture
        // from there.
        return ParseBegin([&](qint64 size) { return stream.peek(size); },
            [](ByteSpan begin) { return ReadJPEG2KHeader(begin); });
    } catch (const ECodecError&) {
        return {};
    }
}

PixelDescription ReadJPEG2KHeader(ByteSpan stream)
{
    // SOC, then SIZ: marker, length, capabilities, the area's right and lower, then left and upper edge...
    const std::size_t start = FindCodeStreamStart(stream);
    // The edges are unsigned 32-bit numbers. Held in 64 bits, a left edge beyond the right one
    // gives a negative size, which the check below refuses, and not a huge one.
    const auto edge = [&](int index) {
        return static_cast<std::int64_t>(ReadNumber(stream, start + 8 + 4 * index, 4));
    };
    const std::int64_t columns = edge(0) - edge(2);
    const std::int64_t rows = edge(1) - edge(3);
    const auto components = static_cast<int>(ReadNumber(stream, start + 40, 2));
    // The top bit of this byte is the sign, the others hold the precision less one: 0x8B means 12
    // bits, signed.
    const auto precision = static_cast<int>(ReadNumber(stream, start + 42, 1));
    constexpr std::int64_t kLongestSide = 1 << 20;
    if (columns < 1 || columns > kLongestSide || rows < 1 || rows > kLongestSide || components < 1)
        throw ECodecError(QStringLiteral("The JPEG 2000 picture has an impossible size."));

    PixelDescription layout = DescribePicture(
        static_cast<int>(columns), static_cast<int>(rows), components, (precision & 0x7F) + 1);
    layout.isSigned = (precision & 0x80) != 0;
    return layout;
}

DecodedPicture DecompressJPEG2K(ByteSpan stream, int threads)
{
    PixelDescription layout = ReadJPEG2KHeader(stream);
    // Applied to the header's numbers, before the library allocates anything for the picture.
    RequireMemoryFor(layout);
    const Image image = Decode(stream, threads);
    RequireSupported(*image);
    // A palette in a JP2 file can turn one component into three during decoding, so the count is
    // taken from the result.
    layout.samplesPerPixel = static_cast<int>(image->numcomps);

    DecodedPicture picture{layout, std::make_shared<TPixelBlock>(layout.FrameSize())};
    if (layout.BytesPerSample() == 1)
        StorePixels(*image, layout, picture.pixels->Bytes());
    else
        StorePixels(*image, layout, picture.pixels->Words());
    return picture;
}

bool JPEG2KImageReader::CheckFile(const QString& fileName)
{
    // Dropped first, so that after a failure TryLoad raises and doesn't hand out the picture of an
    // earlier file.
    m_picture = {};
    QFile file(fileName);
    if (!file.open(QIODevice::ReadOnly)) {
        m_lastError = "CheckIfValidJPEG2K; File not found: " + fileName;
        return false;
    }
    try {
        if (!ReadJPEG2KHeader(file))
            throw ECodecError(QStringLiteral("Not a JPEG 2000 file"));
        DecodedPicture picture = DecompressJPEG2K(BytesOf(file.readAll()), QThread::idealThreadCount());
        MakeUnsigned(picture);
        m_picture = std::move(picture);
        m_lastError.clear();
        return true;
    } catch (const ECodecError& error) {
        m_lastError = "CheckIfValidJPEG2K; Image decoding failed: " + fileName + " (" + error.Message() + ")";
        return false;
    }
}

PixelBlockPtr JPEG2KImageReader::TryLoad() const
{
    if (!m_picture.pixels)
        throw Exception(
            QStringLiteral("JPEG2KImageReader.TryLoad Image must be \"checked\" before loading it."));
    return m_picture.pixels;
}

QByteArray CompressJPEG2KLossy(int quality, ByteSpan pixels, const PixelDescription& layout, int threads)
{
    // MakeImage reads FrameSize bytes without a check of its own, so a short buffer has to be
    // refused here.
    if (layout.PixelCount() < 1 || static_cast<std::int64_t>(pixels.size()) < layout.FrameSize()
        || layout.bitsStored < 1 || layout.bitsStored > 16)
        throw ECodecError(QStringLiteral("The picture to compress doesn't fit its description."));
    const Image image = MakeImage(pixels, layout);

    opj_cparameters_t parameters;
    opj_set_default_encoder_parameters(&parameters);
    parameters.tcp_numlayers = 1;
    parameters.tcp_rates[0] = CompressionRatio(quality, layout);
    parameters.cp_disto_alloc = 1;
    // Each resolution halves the one before; none may be without pixels.
    const auto shortSide = static_cast<unsigned>(std::min(layout.columns, layout.rows));
    // A short side of 5 has the bit width 3, which allows the resolutions 5, 3 and 2.
    parameters.numresolution =
        std::min(parameters.numresolution, static_cast<int>(std::bit_width(shortSide)));

    const Codec codec(opj_create_compress(OPJ_CODEC_JP2), opj_destroy_codec);
    QString message;
    opj_set_error_handler(codec.get(), KeepMessage, &message);
    MemoryStream target;
    const bool encoded = opj_setup_encoder(codec.get(), &parameters, image.get())
        && SetThreads(codec, threads) && opj_start_compress(codec.get(), image.get(), target.Get())
        && opj_encode(codec.get(), target.Get()) && opj_end_compress(codec.get(), target.Get());
    if (!encoded)
        throw ECodecError(QStringLiteral("JPEG 2000 image encoding failed"));
    return target.TakeBytes();
}

QByteArray CompressJPEG2KLossless(ByteSpan pixels, const PixelDescription& layout, int threads)
{
    // Quality 100 makes CompressionRatio return 0, at which the encoder drops nothing.
    return CompressJPEG2KLossy(100, pixels, layout, threads);
}

ByteSpan FindCodeStream(ByteSpan stream)
{
    const std::size_t start = FindCodeStreamStart(stream);
    // The box's header may be the last thing in the stream. The result is empty then, where
    // subspan with a start behind the end would be undefined.
    return stream.subspan(std::min(start, stream.size()));
}
