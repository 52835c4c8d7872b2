/*
 * Sends images of two bytes per pixel through an external library that is loaded at the first use.
 * ApplyFilter derives the parameter file from the setting and the image's bits, then needs the
 * engine, the file and the enhancement to succeed in this order; if one fails, it copies the
 * pixels. The engine, the file loaded in it and the list of logged failures are shared by all
 * views, so the private methods rely on the mutex that ApplyFilter holds.
 */
#include "filters/enhancement/ContextVisionFilter.h"

#include "foundation/services/Log.h"
#include "interfaces/DataItem.h"
#include "interfaces/Serializer.h"

#include <QFile>

namespace {

const QString kSource = QStringLiteral("Preprocessing");
const QString kLibrary = QStringLiteral("CVIE.dll");
const QString kCompanion = QStringLiteral("sx32w.dll");
const QString kParameterFile = QStringLiteral("ParameterFilename");
const QString kExtension = QStringLiteral(".gop");

QString ErrorText(int code)
{
    static constexpr const char* kTexts[] = {"", "Not OK", "Failed to create handle", "Bad handle",
        "Aborted by user", "Fatal Error", "Faile IO error", "Illegal command", "Invalid input",
        "Invalid parameter file", "", "Not supported", "Setting not ready", "Server timed out",
        "Server launch failure", "Unknown error"};
    // Code 0, codes beyond the list and the gap at 10 give an empty text.
    return code > 0 && code < static_cast<int>(std::size(kTexts)) ? QLatin1String(kTexts[code]) : QString();
}

int GoOn(double)
{
    return 1;
}

}

std::optional<QString> ParameterFileFor(const QString& name, int bitsStored)
{
    const bool isPlain = !name.contains(u'/') && !name.contains(u'\\') && !name.contains(u':');
    const auto isOfStrength = [&](const char* ending) {
        return name.contains(QLatin1String(ending), Qt::CaseInsensitive);
    };
    if (!isPlain
        || !(isOfStrength("_soft.gop") || isOfStrength("_medium.gop") || isOfStrength("_strong.gop")))
        return {};
    // 12 and 14 bits have a file name of their own, other depths take that for 16: "knee_soft.gop"
    // becomes "knee_soft_12.gop" for 12 bits and "knee_soft_16.gop" for 10.
    const int bits = bitsStored == 12 || bitsStored == 14 ? bitsStored : 16;
    QString file = name;
    file.replace(name.indexOf(kExtension, 0, Qt::CaseInsensitive), kExtension.size(),
        QStringLiteral("_%1.gop").arg(bits));
    return file;
}

bool TContextVisionFilterSetting::GetActive() const
{
    return !GetValues().parameterFile.isEmpty();
}

void TContextVisionFilterSetting::ReadData(IDataReader& reader)
{
    const ReadPass pass(reader);
    SetValues({reader.ReadString(kParameterFile, {})});
}

void TContextVisionFilterSetting::WriteData(IDataWriter& writer)
{
    WritePass pass(writer);
    writer.WriteString(kParameterFile, GetValues().parameterFile);
    pass.Commit();
}

TContextVisionFilter::TContextVisionFilter(const QString& programFolder)
    : TPropertiesFilter("{76F19CE3-8DB0-43EE-AA21-7FBEB50516B0}", QStringLiteral("Preprocessing Filter"))
    , m_folder(programFolder + u'/')
{
}

std::shared_ptr<IFilterSetting> TContextVisionFilter::CreateFilterSetting()
{
    return std::make_shared<TContextVisionFilterSetting>(shared_from_this());
}

std::shared_ptr<IFilterSetting> TContextVisionFilter::StartSetting(IViewItem& view)
{
    return TFilter::StartSetting(view);
}

bool TContextVisionFilter::ApplyFilter(
    IViewItem* view, IImgBuffer* source, IImgBuffer& destination, IFilterSetting* setting)
{
    const auto image = view ? view->GetImageItem() : nullptr;
    const auto* own = dynamic_cast<TContextVisionFilterSetting*>(setting);
    // False leaves the destination untouched; true below means that it was filled, if only with a
    // plain copy.
    if (!image || !own || !source || source->GetBytesPerPixel() != 2)
        return false;
    const QString name = own->GetValues().parameterFile;
    const auto parameterFile = ParameterFileFor(name, image->GetPixelDescription().bitsStored);
    // Held until the enhancement is done: otherwise another thread could load its own parameter
    // file into the engine between LoadParameterFile and Enhance.
    const std::lock_guard lock(m_mutex);
    // Each step needs the one before it. The copy also overwrites what a failed enhancement may
    // have left in the destination.
    if (!parameterFile || !LoadEngine() || !LoadParameterFile(*parameterFile)
        || !Enhance(*source, destination, *parameterFile))
        CopyPixels(*source, destination);
    return true;
}

void TContextVisionFilter::LogOnce(const QString& failure)
{
    // A failure that recurs with each image would otherwise fill the log.
    if (m_failures.contains(failure))
        return;
    m_failures << failure;
    LogError(kSource, failure);
}

bool TContextVisionFilter::LoadEngine()
{
    // One attempt for the life of the filter: after a failure the library isn't tried again, even
    // if its files turn up later.
    if (!m_engine && !m_loadFailed)
        m_loadFailed = !BindEngine();
    return !m_loadFailed;
}

bool TContextVisionFilter::BindEngine()
{
    for (const QString& file : {kLibrary, kCompanion}) {
        if (!QFile::exists(m_folder + file)) {
            LogOnce(file + QStringLiteral(" not found"));
            return false;
        }
    }
    m_library.setFileName(m_folder + kLibrary);
    const auto bind = [this](auto& function, const char* name) {
        // The cast takes its type from the member of Engine, so that declaration has to match the
        // library's function; nothing checks it.
        function = reinterpret_cast<std::remove_reference_t<decltype(function)>>(m_library.resolve(name));
        return function != nullptr;
    };
    if (!m_library.load() || !bind(m_functions.create, "CVIECreate")
        || !bind(m_functions.setParameterFile, "CVIESetParameterFile")
        || !bind(m_functions.setProgressCallback, "CVIESetProgressCallback")
        || !bind(m_functions.enhance, "CVIEEnhance") || !bind(m_functions.imageLut, "CVSLImageLut")) {
        LogOnce(QStringLiteral("Failed to load VIELink.DLL."));
        return false;
    }
    if (const int error = m_functions.create(&m_engine, 0)) {
        LogOnce(QStringLiteral("Failed to initialize Preprocessing Engine - ") + ErrorText(error));
        return false;
    }
    // Not fatal: the engine is used without the callback then.
    if (m_functions.setProgressCallback(m_engine, GoOn) != 0)
        LogOnce(QStringLiteral("Failed to set progress callback."));
    return true;
}

bool TContextVisionFilter::LoadParameterFile(const QString& name)
{
    // Spares the loading while one image after another uses the same file.
    if (name == m_loadedFile)
        return true;
    const QString path = m_folder + QStringLiteral("Preprocessing/") + name;
    if (!QFile::exists(path)) {
        LogOnce(QStringLiteral("Parameterfile \"%1\" not found.").arg(path));
        return false;
    }
    // Forgotten first, since after a failed load it isn't certain what the engine holds. The next
    // image then loads its file again, even if it is the former one.
    m_loadedFile.clear();
    if (const int error = m_functions.setParameterFile(m_engine, QFile::encodeName(path).constData())) {
        LogOnce(QStringLiteral("Failed to load parameterfile \"%1\". ErrorCode = %2").arg(name).arg(error));
        return false;
    }
    m_loadedFile = name;
    LogInformation(kSource, QStringLiteral("Parameterfile \"%1\" successfully loaded.").arg(name));
    return true;
}

bool TContextVisionFilter::Enhance(IImgBuffer& source, IImgBuffer& destination, const QString& parameterFile)
{
    // The library gets one width and height, those of the source, so the destination must be at
    // least as large.
    const int error = m_functions.enhance(m_engine, source.GetMemory().data(), destination.GetMemory().data(),
        source.GetWidth(), source.GetHeight(), 1, 0, 0);
    if (error != 0)
        LogOnce(
            QStringLiteral("Failed to enhance image\"%1\". ErrorCode = %2").arg(parameterFile).arg(error));
    return error == 0;
}
