#include "dyncomp/Parser.h"

#include <unicode/uchar.h>

#include "engine/platform/Text.h"

using namespace engine;

namespace {

struct TooDeep {};

constexpr std::u16string_view QUOTE_ENTITY = u"&quot;";
constexpr std::u16string_view BLANKS = u"\t\n\v ";
constexpr std::u16string_view END_OF_NAME(u"\0\t\n\v \"&()*+,-/;<=>", 18);

// How tightly operators bind; 0: no operator between two operands.
int LevelOf(std::u16string_view op)
{
    if (op == u"*" || op == u"/")
        return 3;
    if (op == u"+" || op == u"-" || op == u"&")
        return 2;
    return op == u"=" || op == u"<" || op == u">" || op == u"<=" || op == u">=" || op == u"<>";
}

} // namespace

Parser::AnimationError::AnimationError(Context context, std::string msg)
    : std::runtime_error((context ? *context + ": " : "") + msg), context(std::move(context)),
      msg(std::move(msg))
{
}

ValueBuilder Parser::AnimationError::Lazy() const
{
    return {ComputedDouble([error = *this]() -> double { throw error; }),
            ComputedString([error = *this]() -> Text { throw error; })};
}

// ── Names ──

Parser::Text Parser::Normalize(TextView value)
{
    Text lower(value);
    for (char16_t& letter : lower)
        if (letter < 0x80)
            letter = letter >= u'A' && letter <= u'Z' ? char16_t(letter + 32) : letter;
        else if (const UChar32 small = u_tolower(letter); small <= 0xFFFF)
            letter = char16_t(small);
    return lower;
}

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
    if (component.start < at)
        component = FindNextName(at, lower_case, component_names);
    if (component.start == at) {
        at = source.find(u'!', component.stop) + 1;
        return {EKind::Component, source.substr(component.start, component.stop - component.start)};
    }
    if (source[at] == u'"')
        return ReadLiteral();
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
    return {EKind::Name, lower_case.substr(begin, at - begin)};
}

Parser::Token Parser::ReadOperator()
{
    const TextView rest = TextView(source).substr(at);
    const bool two = rest.starts_with(u"<=") || rest.starts_with(u"<>") || rest.starts_with(u">=");
    at += two ? 2 : 1;
    return {EKind::Op, Text(rest.substr(0, two ? 2 : 1))};
}

// Up to the next quote that has no backslash before it, or to the end.
Parser::Token Parser::ReadLiteral()
{
    Text literal = u"\"";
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
    if (literal.back() == u'\\')
        literal.pop_back();
    return {EKind::StringLiteral, literal + u'"'};
}

// ── The tree ──

class Parser::Nesting { // one more level, as long as it lives
public:
    explicit Nesting(Parser& parser) : parser(parser)
    {
        if (++parser.nesting > DEEPEST)
            throw TooDeep();
    }
    ~Nesting() { --parser.nesting; }

private:
    Parser& parser;
};

Parser::NodeRef Parser::MakeCall(Text function, std::vector<NodeRef> args) const
{
    auto call = std::make_shared<FuncCall>();
    call->context = context;
    call->function = std::move(function);
    for (const NodeRef& arg : args)
        call->depth = std::max(call->depth, arg->depth + 1);
    if (call->depth > DEEPEST)
        throw TooDeep();
    call->args = std::move(args);
    return call;
}

// What follows the last statement without a ";" is ignored.
Parser::NodeRef Parser::ParseSemicolon()
{
    std::vector<NodeRef> statements;
    do {
        while (IsOp(u";"))
            MoveNext();
        if (next.kind == EKind::EndOfText)
            break;
        statements.push_back(ParseBinary(1));
    } while (IsOp(u";"));
    return MakeCall(u";", std::move(statements));
}

Parser::NodeRef Parser::ParseBinary(int loosest)
{
    NodeRef left = ParseSingle();
    for (int level; next.kind == EKind::Op && (level = LevelOf(next.token)) >= loosest;) {
        Text op = std::move(next.token);
        MoveNext();
        NodeRef right = ParseBinary(level + 1);
        left = MakeCall(std::move(op), {left, right});
    }
    return left;
}

Parser::NodeRef Parser::ParseSingle()
{
    const Nesting level(*this);
    const Token token = std::exchange(next, {});
    switch (token.kind) {
    case EKind::EndOfText:
        Fail("unexpected EOF");
    case EKind::Op: {
        const bool bracket = token.token == u"(";
        if (!bracket && LevelOf(token.token) < 2)
            Fail("unexpected '" + ToUtf8(token.token) + "'");
        MoveNext();
        if (!bracket)
            return MakeCall(token.token, {ParseSingle()});
        NodeRef inside = ParseBinary(1);
        if (!IsOp(u")"))
            Fail("unexpected '" + ToUtf8(next.token) + "'");
        MoveNext();
        return inside;
    }
    case EKind::Component: {
        MoveNext();
        if (next.kind != EKind::Name)
            Fail("'" + ToUtf8(token.token) + "!' must be followed by attribute name");
        auto name = std::make_shared<Name>();
        name->context = context;
        name->component = token.token;
        name->name = std::move(next.token);
        MoveNext();
        return name;
    }
    case EKind::StringLiteral:
    case EKind::Name:
        break;
    }

    MoveNext();
    const bool is_name = token.kind == EKind::Name;
    auto number = is_name ? DoubleOrString::TryParseDouble(token.token) : std::nullopt;
    if (is_name && !number) {
        if (IsOp(u"("))
            return ParseCall(token.token);
        if (token.token == u"true" || token.token == u"false") {
            number = token.token == u"true";
        } else {
            auto name = std::make_shared<Name>();
            name->context = context;
            name->name = token.token;
            return name;
        }
    }
    auto constant = std::make_shared<Constant>();
    constant->context = context;
    constant->dbl_value = number;
    constant->source_value = token.token;
    return constant;
}

Parser::NodeRef Parser::ParseCall(Text function)
{
    MoveNext();
    std::vector<NodeRef> args;
    while (!IsOp(u")")) {
        args.push_back(ParseBinary(1));
        if (IsOp(u","))
            MoveNext();
        else if (!IsOp(u")"))
            Fail("expected ',' or ')', got '" + ToUtf8(next.token) + "'");
    }
    MoveNext();
    return MakeCall(std::move(function), std::move(args));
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
    lower_case = Normalize(source);
    at = last_quote = 0;
    component = FindNextName(0, lower_case, component_names);
    nesting = 0;
    MoveNext();
    return ParseSemicolon();
}

// People forget backslashes before quotes inside a text. Then the quote that ended the last text is
// taken for a part of it, as often as that helps.
Parser::NodeRef Parser::Parse(Text whole)
{
    constexpr size_t MOST_LETTERS = 2'000'000; // read again and again, in all
    source = whole.substr(0, whole.find(u'\0'));
    size_t letters = 0;
    while (true) {
        try {
            return ParseOnce();
        } catch (const AnimationError& error) {
            letters += source.size();
            if (last_quote == 0 || letters > MOST_LETTERS)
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
    for (const NodeRef& arg : args)
        arg->EnumNames(names);
}
