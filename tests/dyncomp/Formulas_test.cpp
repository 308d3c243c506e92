// What formulas mean, and that none of them harms the program.

#include <thread>

#include <pthread.h>

#include <gmock/gmock.h>

#include "core/RunTest.h"
#include "dyncomp/Components.h"
#include "dyncomp/FormulaWork.h"

namespace {

// Gives formulas to one component or a small family of them and compares the text, or the error in
// words, that Compute returns. Most tests are tables of formula and result, run by Expect on the
// fixture's component, whose attributes serve as numbers, plain words, a NaN and an empty text.
// The last two tests bring formulas that are very deep or that grow without end; these must be
// refused with an error or finished, on a small stack and within the allowance that formula_work
// keeps. That allowance lasts across formulas until Begin is called again.
class Formulas : public RunTest {
protected:
    // The runner makes a new fixture for each test, so what one test has used up doesn't count
    // against the next.
    Formulas() { formula_work::Begin(); }
    struct Case {
        const char *formula, *result;
    };
    void Expect(std::initializer_list<Case> cases)
    {
        for (const Case& one : cases)
            EXPECT_EQ(Compute(component, one.formula), one.result) << one.formula;
    }
    Group component = MakeComponent({"_name", "Self", "X", "3", "text", "12.5 cm", "oak", "oak",
                                     "pine", "pine", "nan", "NaN", "blank", ""});
};

std::string Repeated(std::string_view text, int times)
{
    std::string all;
    for (int i = 0; i < times; ++i)
        all += text;
    return all;
}

} // namespace

TEST_F(Formulas, ReadNumbersAndWriteThem)
{
    // A number is read from the start of the text as far as it makes sense, and the rest is
    // ignored: "1e-" gives 1, since no digit follows the exponent's sign, and "1,000" stops at the
    // comma. With no number at the start the result is 0, as for "+-7".
    const std::pair<const char16_t*, double> cases[] = {
        {u"12.5 cm", 12.5},  {u"1e5x", 100000}, {u"1e-", 1},
        {u"abc", 0},         {u"-", 0},         {u"", 0},
        {u" .5", 0.5},       {u"3.", 3},        {u"+7", 7},
        {u"+-7", 0},         {u"-2e-1m", -0.2}, {u"0x10", 0},
        {u"1,000", 1},       {u"nan", 0},       {u"Infinity", INFINITY},
        {u"1e999", INFINITY}};
    for (const auto& [text, number] : cases)
        EXPECT_EQ(DoubleOrString::ConvertStringToDouble(text), number) << engine::ToUtf8(text);
    // Not in the table, because NaN isn't equal to itself. The spelling matters too: "nan" gives 0
    // above.
    EXPECT_TRUE(std::isnan(DoubleOrString::ConvertStringToDouble(u"NaN")));
    // Unlike the conversion above, this takes the whole text or nothing; just spaces around the
    // number are allowed.
    EXPECT_FALSE(DoubleOrString::TryParseDouble(u"7 m"));
    EXPECT_EQ(DoubleOrString::TryParseDouble(u"  7 "), 7);
    // Results are written with at most 15 digits, which hides that 0.1 + 0.2 isn't quite 0.3 in
    // binary. A number that is merely written down keeps its text, so "1.50" stays until something
    // is computed with it.
    Expect({{"concatenate(0.1+0.2)", "0.3"},
            {"1/3", "0.333333333333333"},
            {"1e15+0", "1E+15"},
            {"1.50", "1.50"},
            {"1.50+0", "1.5"},
            {"TRUE", "true"}});
}

TEST_F(Formulas, AreReadAsTheirAuthorsMeanThem)
{
    // "+" binds closer than "&": 1+2&3 joins "3" and "3" to "33". Comparisons go from the left, so
    // 1<2<3 compares the 1 from 1<2 with 3. Of several parts between semicolons the last one that
    // isn't empty counts, and what follows a complete expression, like the 3 in "2 3", is dropped.
    // In texts a backslash frees a quotation mark, but "\n" stays two characters.
    Expect({{"1+2*3", "7"},
            {"-2*3", "-6"},
            {"10-3-2", "5"},
            {"1+2&3", "33"},
            {"1<2<3", "1"},
            {"--4", "4"},
            {"", "0"},
            {";;1;2;", "2"},
            {"2 3", "2"},
            {"1e3+0", "1000"},
            {"f(1 2)", "! expected ',' or ')', got '2'"},
            {"f(1", "! expected ',' or ')', got ''"},
            {"=1", "! unexpected '='"},
            {"(1", "! unexpected ''"},
            {"1+", "! unexpected EOF"},
            {"self!", "! 'self!' must be followed by attribute name"},
            {"SELF ! x", "3"},
            {"myself!x", "! no attribute 'myself!x'"},
            {"nosuch(1)", "! unknown function 'nosuch'"},
            {R"("a \"b\" \n")", R"(a "b" \n)"},
            {R"("never closed)", "never closed"},
            {"&quot;hi&quot;", "hi"},
            {R"(concatenate("he said "yes" to me"))", R"(he said "yes" to me)"}});
}

TEST_F(Formulas, ComputeNumbers)
{
    // Halves go to the even neighbour: 2.5 to 2, but -3.5 to -4. floor(7,-2) is 7 / -2 = -3.5,
    // down to -4, times -2 = 8. Where 4 and 6 are equally near to 5, nearest takes the one named
    // first. A negative condition is false for "if" but true for "and". The branch that "if"
    // doesn't take may name what doesn't exist.
    Expect({{"round(-3.5)", "-4"},
            {"round(2.5)", "2"},
            {"round(1234.5,-2)", "1234"},
            {"round(1.005,2)", "1"},
            {"floor(7,-2)", "8"},
            {"ceiling(-2.1)", "-3"},
            {"ceiling(7,0)", "7"},
            {"int(-0.5)", "-1"},
            {"odd(2)", "3"},
            {"even(-3)", "-2"},
            {"iseven(2.5)", "1"},
            {"sin(90)", "1"},
            {"degrees(pi())", "180"},
            {"ln(0)", "! ln: Argument out of domain"},
            {"sqrt(-1)", "! sqrt: Argument out of domain"},
            {"sign(nan)", "! sign: Argument out of domain"},
            {"abs()", "! abs: function call needs one argument"},
            {"nearest(5,1,9,4,6)", "4"},
            {"largest(1,nan,2)", "NaN"},
            {"smallest(3,1,2)", "1"},
            {"if(-1,10,20)", "20"},
            {"if(0,1)", ""},
            {"if(0,1)+0", "0"},
            {"if(1,7,nosuch)", "7"},
            {"and(-1,2)", "1"},
            {"or()", "0"},
            {"not(nan)", "0"},
            {"choose(1.9,5,6)", "5"},
            {"choose(4,1,2,3)", "! choose: 4 is out of range"},
            {"oak=pine", "1"},
            {"\"oak\"=pine", "0"},
            {"\"10\"<9", "0"},
            {"\"b\">\"a\"", "1"},
            {"nan<0", "1"}});
    // The result is random, so it is drawn often. The bounds are widened to whole numbers, 1.2
    // down to 1 and 2.7 up to 3.
    for (int i = 0; i < 100; ++i)
        EXPECT_THAT(Compute(component, "randbetween(1.2,2.7)"), testing::AnyOf("1", "2", "3"));
}

TEST_F(Formulas, WorkWithTexts)
{
    // A negative length steps back: replace keeps the three characters before position 4, adds the
    // X, and goes on two characters earlier, at "b". Without a count, substitute changes nothing.
    // Repetitions are cut to whole ones, 2.9 to 2, and a text from rept ends at a million
    // characters.
    Expect({{"replace(\"abcdef\",4,-2,\"X\")", "abcXbcdef"},
            {"replace(\"abcdef\",2,3,\"X\")", "aXef"},
            {"replace(\"abc\",10,1,\"X\")", "abcX"},
            {"substitute(\"aaa\",\"a\",\"b\",2)", "bba"},
            {"substitute(\"aaa\",\"a\",\"b\")", "aaa"},
            {"substitute(\"aaaa\",\"aa\",\"b\",5)", "bb"},
            {"left(\"abc\",1/0)", "! left: Argument negative"},
            {"right(\"abc\",2)", "bc"},
            {"mid(\"abcdef\",3,2)", "cd"},
            {"mid(\"abc\",5,2)", ""},
            {"mid(\"abc\",2)", "! mid: Argument out of range"},
            {"find(\"b\",\"abcb\",3)", "4"},
            {"find(\"\",\"abc\")", "! Not found: "},
            {"find(\"b\",\"abc\",0)", "! find: Offset must be greater than zero"},
            {"rept(\"ab\",2.9)", "abab"},
            {"len(rept(\"a\",1e9))", "1000000"},
            {"char(65.7)", "A"},
            {"code(blank)", "0"},
            {"value(text)", "12.5"},
            {"upper(\"é\")&lower(\"É\")", "Éé"},
            {"proper(\"the USA, o'neill\")", "The USA, O'neill"},
            {"trim(\"  a  b \")", "a  b"},
            {"dollar(1,1000)", "! dollar: Argument out of domain"}});
}

TEST_F(Formulas, SeeTheirNeighboursByName)
{
    // Two neighbours are both called door, differing in case, and a third name ends in that word.
    // Names are compared whole and regardless of case, so "door!x" must give the first one's 1 and
    // never the 2 of "small door" or the 9 of the second.
    const Group door = MakeComponent({"_name", "Door", "x", "1"}),
                small = MakeComponent({"_name", "small door", "x", "2"}),
                second = MakeComponent({"_name", "door", "x", "9"}),
                handle = MakeComponent({"_name", "handle", "x", "4"});
    const Group house = MakeComponent({"x", "5", "lenx", "10"}, {door, small, second});
    // The handle is put into the door afterwards, so both directions are set by hand: the door
    // finds it among its children, and it finds the house through its parents.
    door->children = {handle};
    handle->parent = door;
    const struct {
        const Group& of;
        const char *formula, *result;
    } cases[] = {{small, "DOOR!X", "1"},
                 {small, "small door!x+door!x", "3"},
                 {small, "trapdoor!x", "! no attribute 'trapdoor!x'"},
                 {small, "parent!x", "5"},
                 {door, "handle!x", "4"},
                 {small, "door!y", "! component 'door' has no attribute 'y'"},
                 {small, "copy+door!copy", "0"},
                 {handle, "global(\"lenx\")", "10"},
                 {handle, "global(\"nosuch\",6)", "6"},
                 {handle, "global(\"nosuch\")", "! global: attribute 'nosuch' not found"},
                 {house, "global(\"x\")", "! global: no global dynamic component found"}};
    for (const auto& one : cases)
        EXPECT_EQ(Compute(one.of, one.formula), one.result) << one.formula;
}

// ── What a model may bring ──

TEST_F(Formulas, OfAnyDepthAreComputedOrRefusedOnASmallStack)
{
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    constexpr size_t STACK = 32 << 20;
#else
    // One mebibyte. Sanitizers make each call take far more of the stack, so they get 32 above.
    constexpr size_t STACK = 1 << 20;
#endif
    // One depth far past the parser's limit, and one just below it. The first must be refused
    // before the stack runs out; the second must really be computed.
    const int n = 100000, deep = Parser::DEEPEST - 10;
    // The repeated "(1+2*(" opens two brackets at a time, hence half the number. Its value would
    // be huge, so "*0" brings it to a known result. In the long sum, each of the deep + 1 ones
    // counts, which shows that no part was lost.
    const std::pair<std::string, std::string> cases[] = {
        {Repeated("(", n), "! failed to parse"},
        {Repeated("1+", n) + "1", "! failed to parse"},
        {Repeated("-", n) + "1", "! failed to parse"},
        {Repeated("abs(", n), "! failed to parse"},
        {Repeated("(1+2*(", deep / 2) + "1" + Repeated("))", deep / 2) + "*0", "0"},
        {Repeated("1+", deep) + "1", std::to_string(deep + 1)},
        {Repeated("abs(", deep) + "1" + Repeated(")", deep), "1"},
        {Repeated("if(1,", deep) + "1" + Repeated(")", deep), "1"},
        {Repeated("concatenate(", deep) + "7" + Repeated(")", deep), "7"}};
    std::vector<std::string> results;
    std::function<void()> run = [&] {
        // The thread just gathers the texts; they are compared after the join, back on the test's
        // own thread.
        for (const auto& [formula, result] : cases)
            results.push_back(Compute(component, formula));
    };
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    ASSERT_EQ(pthread_attr_setstacksize(&attributes, STACK), 0);
    pthread_t thread;
    // pthread_create takes a plain function, and a lambda without captures can become one. What to
    // run comes as the pointer, so run must live until the join.
    auto start = [](void* body) -> void* {
        (*static_cast<std::function<void()>*>(body))();
        return nullptr;
    };
    ASSERT_EQ(pthread_create(&thread, &attributes, start, &run), 0);
    pthread_join(thread, nullptr);
    for (size_t i = 0; i < results.size(); ++i)
        EXPECT_EQ(results[i], cases[i].second) << i;
}

// Each of these would else take hours, or all memory.
TEST_F(Formulas, ThatGrowWithoutEndAreEnded)
{
    std::string doubled = "\"a\"";
    // Each round doubles the text, so sixty would make 2 to the power of 60 characters from a
    // formula of moderate length.
    for (int i = 0; i < 60; ++i)
        doubled = "substitute(" + doubled + ",\"a\",\"aa\",1e9)";
    EXPECT_EQ(Compute(component, doubled), "the texts are too long");
    // No single text is too long here, as each has a million characters; it is the hundred of them
    // together that must be stopped.
    EXPECT_EQ(Compute(component, Repeated("rept(\"a\",1e6)&", 100) + "1"),
              "the texts are too long");
    const std::string quotes = "\"" + Repeated("a\"b \"", 100000);
    EXPECT_NE(Compute(component, quotes), "") << "missing backslashes aren't searched for ever";
    std::vector<Group> names;
    // Names of 1 to 1999 times the same letter, against a formula that begins with 2000 of them
    // and then has 200,000 places where a component's name could end. Trying each name at each
    // place would take far too long.
    for (int length = 1; length < 2000; ++length)
        names.push_back(MakeComponent({"_name", std::string(size_t(length), 'a')}));
    EXPECT_EQ(Compute(MakeComponent({}, names), Repeated("a", 2000) + Repeated(" b!", 200000)),
              "the texts are too long");
    // The formulas before have used up their allowance. Without a new one, the next result would
    // tell about them and not about its own formula.
    formula_work::Begin();
    EXPECT_EQ(Compute(component, "and(" + Repeated("1,", 1000000) + "1)"),
              "the formulas are too long");
    formula_work::Begin();
    // The first unknown name is what gets reported, however many others follow it.
    EXPECT_EQ(Compute(component, "concatenate(" + Repeated("nosuch,", 200000) + ")"),
              "! no attribute 'nosuch'");
}
