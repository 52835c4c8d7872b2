#include "platform/Crc32.h"
#include "platform/Exception.h"
#include "platform/NetworkAdapter.h"

#include <gtest/gtest.h>

TEST(NetworkAdapter, AddressesAreReadInAnyForm)
{
    const TMACAddress address = {0x00, 0x1A, 0x2B, 0x3C, 0x4D, 0x5E};
    EXPECT_EQ(MACAddressToText(address), "00-1A-2B-3C-4D-5E");
    for (const char* text : {"00-1A-2B-3C-4D-5E", " 00:1a:2b:3c:4d:5e ", "00 1A 2B 3C 4D 5E"})
        EXPECT_EQ(StrToMACAddress(text), address);
    for (const char* text : {"", "001A2B3C4D5E", "00-1A-2B-3C-4D-5", "0G-1A-2B-3C-4D-5E"})
        EXPECT_THROW(StrToMACAddress(text), EConvertError) << text;
    EXPECT_FALSE(HasMACAddress({}));
    if (const auto own = GetMACAddress()) {
        EXPECT_TRUE(HasMACAddress(*own));
        EXPECT_EQ(GetMACAddressText(), MACAddressToText(*own));
    }
}

TEST(Crc32, IsThatOfBzip2)
{
    EXPECT_EQ(Crc32Text("123456789"), 0xFC891918U);
    EXPECT_EQ(Crc32Text({}), 0U);
}
