// Why a run of the archive ended before its aim.
#pragma once

#include "platform/Exception.h"

class EArchiveException : public Exception
{
    using Exception::Exception;
};

class EArchiveCanceled : public EArchiveException
{
    using EArchiveException::EArchiveException;
};

// There is no study to archive.
class EArchiveEmpty : public EArchiveException
{
    using EArchiveException::EArchiveException;
};

// The user doesn't want a disc that is only partly filled.
class EArchivePartiallyFilled : public EArchiveException
{
    using EArchiveException::EArchiveException;
};

class EArchiveBurnFailed : public EArchiveException
{
    using EArchiveException::EArchiveException;
};

// The disc doesn't hold what was written.
class EArchiveVerifyFailed : public EArchiveException
{
    using EArchiveException::EArchiveException;
};

class EArchiveRemoveFailed : public EArchiveException
{
    using EArchiveException::EArchiveException;
};
