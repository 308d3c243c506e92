/*
 * Reads and writes numbers and money, capitalizes and searches text with ICU, by the conventions
 * of the device's locale. All of it draws on one shared Region, which holds the formats, the
 * collator and the separators. Text goes into ICU without a copy and comes out as strings of its
 * own.
 */
#include "dyncomp/RegionalText.h"

#include <memory>

#include <unicode/coll.h>
#include <unicode/dcfmtsym.h>
#include <unicode/numfmt.h>
#include <unicode/stsearch.h>
#include <unicode/tblcoll.h>
#include <unicode/uchar.h>

#include "core/RunState.h"
#include "dyncomp/FormulaValue.h"
#include "engine/platform/Device.h"
#include "engine/platform/Text.h"

namespace {

struct Region { // made once: the library reads its tables for it
    icu::Locale locale{engine::Facts().locale.c_str()};
    std::unique_ptr<icu::NumberFormat> money;
    std::unique_ptr<icu::Collator> collator;
    std::u16string decimal = u".", group = u",";

    Region()
    {
        // ICU calls do nothing once the status holds a failure, so one check after the three of
        // them is enough.
        UErrorCode status = U_ZERO_ERROR;
        money.reset(icu::NumberFormat::createCurrencyInstance(locale, status));
        collator.reset(icu::Collator::createInstance(locale, status));
        const icu::DecimalFormatSymbols symbols(locale, status);
        if (U_FAILURE(status))
            throw std::runtime_error(std::string("no regional conventions: ") +
                                     u_errorName(status));
        using Symbols = icu::DecimalFormatSymbols;
        auto symbol = [&](Symbols::ENumberFormatSymbol which) {
            const icu::UnicodeString text = symbols.getSymbol(which);
            return std::u16string(text.getBuffer(), size_t(text.length()));
        };
        decimal = symbol(Symbols::kDecimalSeparatorSymbol);
        group = symbol(Symbols::kGroupingSeparatorSymbol);
    }
};
RunState<Region> region;

// The result points into the given text, which must outlive it. The false says that no zero need
// follow the text.
icu::UnicodeString Shared(std::u16string_view text) // without a copy
{
    return icu::UnicodeString(false, text.data(), int32_t(text.size()));
}
std::u16string Own(const icu::UnicodeString& text)
{
    return {text.getBuffer(), size_t(text.length())};
}

// Marks and apostrophes count, so that "don't" is one word and becomes "Don't".
bool ContinuesWord(char32_t letter)
{
    return u_isalnum(UChar32(letter)) || letter == U'\'' ||
           (U_GET_GC_MASK(UChar32(letter)) & U_GC_M_MASK);
}

} // namespace

std::optional<double> regional::ReadNumber(std::u16string_view text)
{
    std::u16string plain;
    bool fraction = false;
    for (size_t i = 0; i < text.size();) {
        const std::u16string_view rest = text.substr(i);
        // Where the comma is the decimal sign and the dot groups, "1.234,5" becomes "1234.5". A
        // group sign is skipped after the first character and before the fraction; thus ".5" gives
        // no number there.
        if (rest.starts_with(region->decimal)) {
            plain += u'.';
            fraction = true;
            i += region->decimal.size();
        } else if (!fraction && !plain.empty() && rest.starts_with(region->group)) {
            i += region->group.size();
        } else if (text[i] == u'.') {
            return std::nullopt; // means something else there
        } else {
            plain += text[i++];
        }
    }
    return DoubleOrString::TryParseDouble(plain);
}

std::u16string regional::Money(double amount, std::optional<int> decimals)
{
    // A clone, since the settings below must not stay in the shared format.
    std::unique_ptr<icu::NumberFormat> format(region->money->clone());
    // ICU would otherwise round halves to the even digit: 0.125 with two decimals gives 0.13 here,
    // not 0.12.
    format->setRoundingMode(icu::NumberFormat::kRoundHalfUp);
    if (decimals) {
        format->setMinimumFractionDigits(*decimals);
        format->setMaximumFractionDigits(*decimals);
    }
    icu::UnicodeString text;
    format->format(amount, text);
    return Own(text);
}

// The first letter of each word becomes large, the others small. A word all in capitals stays.
std::u16string regional::TitleCase(std::u16string_view text)
{
    icu::UnicodeString result;
    const icu::UnicodeString all = Shared(text);
    for (int32_t i = 0; i < all.length();) {
        // Steps by whole code points, so a letter made of two units isn't split.
        const UChar32 letter = all.char32At(i);
        if (!u_isalpha(letter)) {
            result.append(letter);
            i = all.moveIndex32(i, 1);
            continue;
        }
        const int32_t begin = i;
        bool any_small = false;
        // The letter at begin passes this test too, so a word is never empty and the outer loop
        // moves on.
        for (; i < all.length() && ContinuesWord(char32_t(all.char32At(i)));
             i = all.moveIndex32(i, 1))
            any_small |= bool(u_islower(all.char32At(i)));
        icu::UnicodeString word(all, begin, i - begin);
        if (any_small) {
            const int32_t first = word.moveIndex32(0, 1);
            icu::UnicodeString capital(word, 0, first), others(word, first);
            // The locale matters: a Turkish small i gets a capital with a dot.
            word = capital.toUpper(region->locale) + others.toLower(region->locale);
        }
        result.append(word);
    }
    return Own(result);
}

void regional::ForEach(std::u16string_view needle, std::u16string_view text, size_t from,
                       FunctionRef<bool(Place found)> see)
{
    UErrorCode status = U_ZERO_ERROR;
    auto* rules = dynamic_cast<icu::RuleBasedCollator*>(region->collator.get());
    // `from` may equal the length of the text but not exceed it, or substr throws.
    const icu::UnicodeString in = Shared(text.substr(from));
    if (needle.empty() || in.isEmpty() || !rules)
        return;
    icu::StringSearch search(Shared(needle), in, rules, nullptr, status);
    for (int32_t found = search.first(status); U_SUCCESS(status) && found != USEARCH_DONE;
         found = search.next(status)) {
        // Matches are counted from the start of the shortened text: with from = 3, a match at 2
        // begins at 5. The collator decides what is equal, so the length comes from the search and
        // not from the needle.
        const size_t begin = from + size_t(found);
        if (!see({begin, begin + size_t(search.getMatchedLength())}))
            return;
    }
}
