/*
 * Pins down how numbers become text and how text becomes numbers. NumberText writes for people and
 * rounds, while JsonNumber has to write enough digits for ParseNumber to return the very same
 * value. The two parsers answer bad text with an empty optional, whereas JsonNumber and CheckedInt
 * throw BadRecord. ToInt takes the same doubles without throwing and clamps them to the range of
 * int.
 */
#include "engine/platform/Numbers.h"

#include <bit>
#include <clocale>
#include <random>

#include <gtest/gtest.h>

#include "engine/platform/ByteReader.h"

using namespace engine;

TEST(Numbers, AreShownAsPeopleWriteThem)
{
    // Without a second argument 15 significant digits are shown, with an exponent from 1E+15
    // upwards and for 0.00001. 9999999999999995 has 16 digits, so it rounds to 1E+16. The second
    // argument is the number of decimals; halves go away from zero, and a result of zero loses its
    // minus.
    const std::pair<std::string, std::string> cases[]{
        {NumberText(0.1 + 0.2), "0.3"},
        {NumberText(1e15), "1E+15"},
        {NumberText(999999999999999.0), "999999999999999"},
        {NumberText(9999999999999995.0), "1E+16"},
        {NumberText(1.0 / 3), "0.333333333333333"},
        {NumberText(-123.25), "-123.25"},
        {NumberText(100.0), "100"},
        {NumberText(0.0001), "0.0001"},
        {NumberText(0.00001), "1E-05"},
        {NumberText(1.5e-300), "1.5E-300"},
        {NumberText(-0.0), "0"},
        {NumberText(INFINITY), "Infinity"},
        {NumberText(std::nan("")), "NaN"},
        {NumberText(0.1f), "0.1"},
        {NumberText(7), "7"},
        {NumberText(0.125, 2), "0.13"},
        {NumberText(2.5, 0), "3"},
        {NumberText(2.675, 2), "2.68"}, // lies below the half in binary, but nobody sees that
        {NumberText(0.005, 2), "0.01"},
        {NumberText(0.0049, 2), "0.00"},
        {NumberText(-0.001, 2), "0.00"},
        {NumberText(-1.005, 2), "-1.01"},
        {NumberText(0.5, 0), "1"},
        {NumberText(0.05, 0), "0"},
        {NumberText(99.995, 2), "100.00"},
        {NumberText(1234.5, 3), "1234.500"},
        {NumberText(1e20, 1), "100000000000000000000.0"},
        {NumberText(1e-20, 3), "0.000"},
        {NumberText(0.0, 2), "0.00"},
        {NumberText(0.15f, 1), "0.2"},
        {NumberText(3, 2), "3.00"},
    };
    for (const auto& [shown, expected] : cases)
        EXPECT_EQ(shown, expected);
}

TEST(Numbers, ComeBackExactlyFromJson)
{
    EXPECT_EQ(JsonNumber(0.1 + 0.2), "0.30000000000000004");
    EXPECT_EQ(JsonNumber(0.1f), "0.1");
    EXPECT_THROW(JsonNumber(INFINITY), BadRecord);
    EXPECT_THROW(JsonNumber(std::nan("")), BadRecord);
    std::mt19937_64 random(7);
    for (int i = 0; i < 100000; ++i) {
        // Random bits reach all exponents, which evenly spread values would hardly do. Infinities
        // and NaN turn up as well and are left out, since JsonNumber refuses them.
        auto value = std::bit_cast<double>(random());
        if (std::isfinite(value)) {
            ASSERT_EQ(ParseNumber(JsonNumber(value)), value);
        }
        // Single precision is read through a double, which must not round it twice.
        auto single = std::bit_cast<float>(static_cast<uint32_t>(random()));
        if (std::isfinite(single)) {
            ASSERT_EQ(static_cast<float>(*ParseNumber(JsonNumber(single))), single);
        }
    }
}

TEST(Numbers, AreReadOnlyWhenTheWholeTextIsOne)
{
    // White space around the number and a single plus are accepted. Hexadecimal, names such as
    // "nan" and values too large for a double give nothing.
    const std::pair<const char*, std::optional<double>> cases[]{
        {" 12.5 ", 12.5}, {"+3", 3},     {"-.5", -0.5},  {"3.", 3},     {"1e3", 1000},
        {"", {}},         {" ", {}},     {"+-3", {}},    {"12,5", {}},  {"0x10", {}},
        {"nan", {}},      {"1e999", {}}, {"1 2", {}},    {"12 cm", {}}, {"infinity", {}},
        {".", {}},        {"-", {}},     {"\t7\n", 7.0}, {"1e", {}},
    };
    for (const auto& [text, expected] : cases)
        EXPECT_EQ(ParseNumber(text), expected) << text;
    EXPECT_EQ(ParseInt(" -12 "), -12);
    EXPECT_EQ(ParseInt("+2147483647"), 2147483647);
    // 2147483648 is one past the largest int, and "1.0" and "1e3" are refused although their
    // values are whole.
    for (auto text : {"2147483648", "1.0", "", "+", "+-1", "1e3", "7x"})
        EXPECT_EQ(ParseInt(text), std::nullopt) << text;
}

TEST(Numbers, BecomeWholeWithoutSurprises)
{
    EXPECT_EQ(CheckedInt(-2.9), -2);
    // The fraction goes first and the range is checked after it, so 2147483647.5 still fits, while
    // 2147483648.0 doesn't.
    EXPECT_EQ(CheckedInt(2147483647.5), 2147483647);
    for (double bad : {2147483648.0, -2147483649.0, double(INFINITY), std::nan("")})
        EXPECT_THROW(CheckedInt(bad), BadRecord);
    EXPECT_EQ(ToInt(std::nan("")), 0);
    EXPECT_EQ(ToInt(1e300), 2147483647);
    // Written as a subtraction because 2147483648 doesn't fit an int, so the plain literal would
    // have a wider type.
    EXPECT_EQ(ToInt(-1e300), -2147483647 - 1);
    EXPECT_EQ(ToInt(-2.9), -2);
    // Halves go to the even neighbour, unlike in NumberText, which shows 2.5 as 3.
    EXPECT_EQ(RoundEven(2.5), 2);
    EXPECT_EQ(RoundEven(-3.5), -4);
}
