/*
 * Turns the text of a formula into a tree of constants, names and calls. Parse() runs ParseOnce()
 * on the source, if need be several times with a changed source, and a syntax error or too deep a
 * tree ends as a node that fails when it is computed. ReadToken() cuts the source at `at`, and
 * `next` holds the one token looked ahead, so whoever consumes it must call MoveNext().
 * ParseExpression() keeps a list of Open entries, to which ParseOperand() adds and from which
 * Close() removes, while Join() makes calls of operands and operators by their LevelOf().
 */
#include "dyncomp/Parser.h"

#include <unicode/uchar.h>

#include "dyncomp/FormulaWork.h"
#include "engine/platform/Text.h"

using namespace engine;

namespace {

// Kept apart from AnimationError so that Parse() gives up at once instead of trying again with
// another backslash.
struct TooDeep {};

constexpr std::u16string_view QUOTE_ENTITY = u"&quot;";
constexpr std::u16string_view BLANKS = u"\t\n\v ";
// The length is given because the text begins with a zero, at which a plain literal would end and
// leave the set empty. "!" is not in the set: where no component is known as foo, "foo!x" is read
// as one name.
constexpr std::u16string_view END_OF_NAME(u"\0\t\n\v \"&()*+,-/;<=>", 18);

// How tightly operators bind; 0: no operator between two operands.
int LevelOf(std::u16string_view op)
{
    if (op == u"*" || op == u"/")
        return 3;
    if (op == u"+" || op == u"-" || op == u"&")
        return 2;
    // A comparison gives true, which is level 1. Brackets, ",", ";" and whatever else is not
    // listed give 0.
    return op == u"=" || op == u"<" || op == u">" || op == u"<=" || op == u">=" || op == u"<>";
}

} // namespace

std::string Parser::AnimationError::InWords(const Context& formula) const
{
    const Context& where = context ? context : formula;
    return (where ? where() + ": " : "") + msg;
}

ValueBuilder Parser::AnimationError::Lazy() const
{
    // Each of the two holds its own copy of the error, so they may outlive this object.
    return {ComputedDouble([error = *this]() -> double { throw error; }),
            ComputedString([error = *this]() -> Text { throw error; })};
}

// ── Names ──

Parser::Text Parser::Normalize(TextView value)
{
    // One unit stays one unit, because positions found in the lower-case text are used in the
    // source as well. A letter whose small form doesn't fit into 16 bits is left as it is.
    Text lower(value);
    for (char16_t& letter : lower)
        if (letter < 0x80)
            letter = letter >= u'A' && letter <= u'Z' ? char16_t(letter + 32) : letter;
        else if (const UChar32 small = u_tolower(letter); small <= 0xFFFF)
            letter = char16_t(small);
    return lower;
}

// Goes from one "!" to the next until a known name ends right before it, blanks aside. In "door
// !rotz" the mark is 5 and stop goes back to 4; if "door" is known, the result is 0 to 4. Nothing
// before `start` can become part of a name.
Parser::Range Parser::FindNextName(size_t start, TextView lower_case, const ComponentNames& names)
{
    for (size_t mark = start; (mark = lower_case.find(u'!', mark)) != TextView::npos; ++mark) {
        size_t stop = mark;
        while (stop > start && lower_case[stop - 1] == u' ')
            --stop;
        if (const size_t length = names.LongestAtEndOf(lower_case.substr(start, stop - start)))
            return {stop - length, stop};
    }
    return {};
}

// ── Tokens ──

Parser::Parser(const ComponentNames& component_names, Context context)
    : component_names(component_names), context(std::move(context))
{
}

void Parser::Fail(const std::string& msg) const
{
    throw AnimationError(context, msg);
}

Parser::Token Parser::ReadToken()
{
    at = std::min(source.find_first_not_of(BLANKS, at), source.size());
    if (at == source.size())
        return {};
    // The range found last is kept until `at` has passed its start, for instance when it stood
    // inside a literal. With none left its start is npos, which is never less than `at`, so the
    // search isn't repeated.
    if (component.start < at)
        component = FindNextName(at, lower_case, component_names);
    // Comes before the other kinds of token, because a component name may itself hold blanks,
    // quotes or operators. The next token starts behind the "!", which may stand some blanks after
    // the name.
    if (component.start == at) {
        at = source.find(u'!', component.stop) + 1;
        return {EKind::Component, source.substr(component.start, component.stop - component.start)};
    }
    if (source[at] == u'"')
        return ReadLiteral();
    // Must be tried before the operators, or its "&" would be taken for one. That does happen if
    // no second entity closes the text.
    if (source.compare(at, QUOTE_ENTITY.size(), QUOTE_ENTITY) == 0) {
        const size_t begin = at + QUOTE_ENTITY.size(), end = source.find(QUOTE_ENTITY, begin);
        if (end != source.npos) {
            at = end + QUOTE_ENTITY.size();
            return {EKind::StringLiteral, u'"' + source.substr(begin, end - begin) + u'"'};
        }
    }
    if (END_OF_NAME.find(source[at]) != TextView::npos)
        return ReadOperator();
    const size_t begin = at;
    at = std::min(source.find_first_of(END_OF_NAME, begin), source.size());
    // Names come from the lower-case text, while component names and literals above keep the case
    // of the source.
    return {EKind::Name, lower_case.substr(begin, at - begin)};
}

Parser::Token Parser::ReadOperator()
{
    // The two-character operators are tried first; otherwise "<=" would be read as "<" and "=".
    const TextView rest = TextView(source).substr(at);
    const bool two = rest.starts_with(u"<=") || rest.starts_with(u"<>") || rest.starts_with(u">=");
    at += two ? 2 : 1;
    return {EKind::Op, Text(rest.substr(0, two ? 2 : 1))};
}

// Up to the next quote that has no backslash before it, or to the end.
Parser::Token Parser::ReadLiteral()
{
    Text literal = u"\"";
    // Stays 0 if the literal runs to the end of the source, which tells Parse() that there is no
    // closing quote to try a backslash on. A real one is at 1 or later, since the opening quote
    // comes before it.
    last_quote = 0;
    for (++at; at < source.size(); ++at) {
        if (source[at] == u'"' && source[at - 1] != u'\\') {
            last_quote = at++;
            break;
        }
        if (source[at] == u'"')
            literal.pop_back(); // its backslash
        literal += source[at];
    }
    // Only a text that the source cuts off can end so, as a closing quote never follows a
    // backslash. The literal holds at least its opening quote, so back() is valid.
    if (literal.back() == u'\\')
        literal.pop_back();
    return {EKind::StringLiteral, literal + u'"'};
}

// ── The tree ──

Parser::NodeRef Parser::MakeCall(Text function, std::vector<NodeRef> args) const
{
    auto call = std::make_shared<FuncCall>();
    call->context = context;
    call->function = std::move(function);
    // A call without arguments keeps depth 1. As each node knows its depth, the limit is checked
    // here without walking down the tree.
    for (const NodeRef& arg : args)
        call->depth = std::max(call->depth, arg->depth + 1);
    if (call->depth > DEEPEST)
        throw TooDeep();
    call->args = std::move(args);
    return call;
}

// An expression that has begun: a statement, what stands in brackets, or an argument of a call.
struct Parser::Open {
    enum class Kind { Statement, Brackets, Call } kind = Kind::Statement;
    Text function = {};             // of the call
    std::vector<NodeRef> args = {}; // that are complete
    std::vector<NodeRef> operands = {};
    std::vector<Text> operators = {}; // between them
    std::vector<Text> prefixes = {};  // of the next one; they bind tightest
};

void Parser::AddOperand(Open& in, NodeRef operand) const
{
    formula_work::SpendOnArgument();
    // The prefix read last is the innermost. In "2*-x" the minus becomes a call with one argument
    // before "*" sees its right operand.
    for (; !in.prefixes.empty(); in.prefixes.pop_back())
        operand = MakeCall(std::move(in.prefixes.back()), {std::move(operand)});
    in.operands.push_back(std::move(operand));
}

// Joins what stands between operators that bind at least so tightly.
void Parser::Join(Open& in, int level) const
{
    // Equal levels join too, which makes operators group from the left: in "1-2-3" the second "-"
    // first joins 1-2. In "1+2*3" the "*" has level 3, so the "+" with 2 waits until the 3 is
    // read. There is always one operand more than there are operators here.
    while (!in.operators.empty() && LevelOf(in.operators.back()) >= level) {
        NodeRef right = std::move(in.operands.back());
        in.operands.pop_back();
        NodeRef& left = in.operands.back();
        left = MakeCall(std::move(in.operators.back()), {left, std::move(right)});
        in.operators.pop_back();
    }
}

// What follows the last statement without a ";" is ignored.
Parser::NodeRef Parser::ParseStatements()
{
    std::vector<NodeRef> statements;
    do {
        // Empty statements are skipped, so "a;;b;" has two. A single statement is returned as it
        // is, and a text without any becomes a ";" call with no arguments.
        while (IsOp(u";"))
            MoveNext();
        if (next.kind == EKind::EndOfText)
            break;
        statements.push_back(ParseExpression());
    } while (IsOp(u";"));
    return statements.size() == 1 ? statements[0] : MakeCall(u";", std::move(statements));
}

// Without recursion: brackets within brackets wait in a list.
Parser::NodeRef Parser::ParseExpression()
{
    // The first entry is the statement itself and stays until the end. The entries are reached by
    // open.back() each time, because ParseOperand() may grow the list and Close() shrinks it.
    std::vector<Open> open(1);
    while (true) {
        NodeRef operand = ParseOperand(open);
        // In "2*(3+4)" the bracket adds an entry and gives no operand, so the outer loop reads on.
        // After the 4 no operator follows: 3+4 is joined, Close() hands it back, and this loop
        // adds it as the right operand of "*".
        while (operand) {
            AddOperand(open.back(), std::move(operand));
            const int level = next.kind == EKind::Op ? LevelOf(next.token) : 0;
            Join(open.back(), std::max(level, 1));
            if (level > 0) {
                open.back().operators.push_back(std::move(next.token));
                MoveNext();
                break;
            }
            if (open.size() == 1)
                return open.back().operands.back();
            operand = Close(open);
        }
    }
}

// None: something has begun before it.
Parser::NodeRef Parser::ParseOperand(std::vector<Open>& open)
{
    auto begin = [&](Open::Kind kind, Text function = {}) {
        open.push_back({kind, std::move(function)});
        if (open.size() > DEEPEST)
            throw TooDeep();
        return nullptr;
    };
    if (next.kind == EKind::EndOfText)
        Fail("unexpected EOF");
    // Level 2 and above may stand before an operand and become prefixes. Comparisons, ")", "," and
    // ";" may not.
    if (next.kind == EKind::Op && next.token != u"(" && LevelOf(next.token) < 2)
        Fail("unexpected '" + ToUtf8(next.token) + "'");
    // Taken out first, since MoveNext() overwrites `next`. From here on `next` is what follows the
    // operand's first token.
    Token token = std::move(next);
    MoveNext();
    switch (token.kind) {
    case EKind::Op:
        if (token.token == u"(")
            return begin(Open::Kind::Brackets);
        open.back().prefixes.push_back(std::move(token.token));
        return nullptr;
    case EKind::Component: {
        if (next.kind != EKind::Name)
            Fail("'" + ToUtf8(token.token) + "!' must be followed by attribute name");
        NodeRef name = MakeName(std::move(token.token), std::move(next.token));
        MoveNext();
        return name;
    }
    case EKind::Name:
        if (const auto number = DoubleOrString::TryParseDouble(token.token))
            return MakeConstant(number, std::move(token.token));
        if (IsOp(u"(")) {
            MoveNext();
            // Handled apart, as an entry for a call expects at least one argument.
            if (!IsOp(u")"))
                return begin(Open::Kind::Call, std::move(token.token));
            MoveNext();
            return MakeCall(std::move(token.token), {});
        }
        if (token.token == u"true" || token.token == u"false")
            return MakeConstant(token.token == u"true", std::move(token.token));
        return MakeName({}, std::move(token.token));
    default:
        return MakeConstant({}, std::move(token.token));
    }
}

// The innermost expression is complete. None: the call that it belongs to has more arguments.
Parser::NodeRef Parser::Close(std::vector<Open>& open)
{
    Open& in = open.back();
    NodeRef whole = std::move(in.operands.back());
    // The same entry goes on to collect the next argument, so it must start without operands.
    // Join() has already used up the operators.
    in.operands.clear();
    if (in.kind == Open::Kind::Call) {
        in.args.push_back(std::move(whole));
        if (IsOp(u",")) {
            MoveNext();
            // A comma right before the bracket is let pass: "f(1,)" is the same as "f(1)".
            if (!IsOp(u")"))
                return nullptr;
        } else if (!IsOp(u")")) {
            Fail("expected ',' or ')', got '" + ToUtf8(next.token) + "'");
        }
        whole = MakeCall(std::move(in.function), std::move(in.args));
    } else if (!IsOp(u")")) {
        Fail("unexpected '" + ToUtf8(next.token) + "'");
    }
    MoveNext();
    // `in` refers to this entry and must not be used after it. Plain brackets leave no node
    // behind; what stood in them is handed on as it is.
    open.pop_back();
    return whole;
}

Parser::NodeRef Parser::MakeName(Text component, Text name) const
{
    auto made = std::make_shared<Name>();
    made->context = context;
    made->component = std::move(component);
    made->name = std::move(name);
    return made;
}
Parser::NodeRef Parser::MakeConstant(std::optional<double> value, Text source_value) const
{
    auto made = std::make_shared<Constant>();
    made->context = context;
    made->dbl_value = value;
    made->source_value = std::move(source_value);
    return made;
}

// ── The whole formula ──

namespace {
struct ErrorNode : Parser::Node {
    explicit ErrorNode(Parser::AnimationError error) : error(std::move(error)) {}
    ValueBuilder Compile(Parser::IResolver&) const override { return error.Lazy(); }
    Parser::AnimationError error;
};
} // namespace

Parser::NodeRef Parser::ParseOnce()
{
    // All of this is made anew on each try, because an inserted backslash shifts the positions
    // behind it. The lower-case text has to be there before a name is looked for, and the name
    // before the first token.
    lower_case = Normalize(source);
    at = last_quote = 0;
    component = FindNextName(0, lower_case, component_names);
    MoveNext();
    return ParseStatements();
}

// People forget backslashes before quotes inside a text. Then the quote that ended the last text is
// taken for a part of it, as often as that helps.
Parser::NodeRef Parser::Parse(Text whole)
{
    source = std::move(whole);
    // Cuts the formula at the first zero, if there is one.
    source.resize(std::min(source.find(u'\0'), source.size()));
    while (true) {
        try {
            return ParseOnce();
        } catch (const AnimationError& error) {
            // In f("a"b") the text ends at 4 and the b then fails. With a backslash put in at 4
            // the text is a"b and the call is complete. Each try takes away one closing quote, so
            // the tries end, at the latest when a text runs to the end of the source. The error
            // that is kept is that of the last try.
            if (last_quote == 0 || !formula_work::TrySpend(source.size()))
                return std::make_shared<ErrorNode>(error);
            source.insert(last_quote, 1, u'\\');
        } catch (const TooDeep&) {
            return std::make_shared<ErrorNode>(AnimationError(context, "failed to parse"));
        }
    }
}

// ── Compiling what has no parts ──

ValueBuilder Parser::Constant::Compile(IResolver&) const
{
    Text text = source_value;
    // The size is checked because a single quote would be both front and back.
    if (text.size() >= 2 && text.front() == u'"' && text.back() == u'"')
        text = text.substr(1, text.size() - 2);
    ComputedString as_text([text] { return text; });
    if (!dbl_value)
        return ValueBuilder::FromString(as_text);
    return {ComputedDouble([d = *dbl_value] { return d; }), as_text}; // as it was written
}

ValueBuilder Parser::Name::Compile(IResolver& resolver) const
{
    return resolver.Resolve(context, component, name);
}

void Parser::FuncCall::EnumNames(std::vector<const Name*>& names) const
{
    // Goes down the arguments from left to right. The pointers belong to the tree and are valid
    // only as long as it lives.
    for (const NodeRef& arg : args)
        arg->EnumNames(names);
}
