#pragma once
// Reads the formulas of dynamic components: numbers, texts in quotes, attributes ("x",
// "door!rotz"), operators and functions, with ";" between statements. A formula becomes a tree, and
// that is compiled against a resolver, which knows the names.
//
// Formulas come with the model, and may hold anything. A faulty one never fails here: it is an
// error when its value is computed. Main thread.

#include <exception>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "dyncomp/FormulaValue.h"

class Parser {
public:
    using Text = std::u16string;
    using TextView = std::u16string_view;
    // Says where a formula stands, as people read it before its errors. None: nowhere.
    using Context = Computed<std::string>;

    // How deep a tree may get, and brackets in it. More than people write; and compiling, computing
    // and freeing it, which go down level by level, need less than a megabyte of stack for it.
    static constexpr int DEEPEST = 2000;

    // Where it stands is written only for people: a long formula may have an error in each name.
    class AnimationError : public std::exception {
    public:
        AnimationError(Context context, std::string msg)
            : context(std::move(context)), msg(std::move(msg))
        {
        }
        const char* what() const noexcept override { return msg.c_str(); }
        // "context: message"; in that formula, if it doesn't know better.
        std::string InWords(const Context& formula = {}) const;
        ValueBuilder Lazy() const; // fails with it when it is computed

    private:
        Context context;
        std::string msg;
    };

    // ── Names ──
    static Text Normalize(TextView value); // lower case, letter by letter
    class ComponentNames {                 // that may stand before "!"
    public:
        virtual ~ComponentNames() = default;
        // The length of the longest name with which the text ends, in lower case; or 0.
        virtual size_t LongestAtEndOf(TextView lower_case) const = 0;
    };
    struct Range {
        size_t start = Text::npos, stop = Text::npos; // none
    };
    // The next component name that stands before a "!".
    static Range FindNextName(size_t start, TextView lower_case, const ComponentNames& names);

    struct IResolver {
        virtual ~IResolver() = default;
        // `component` is empty for the formula's own.
        virtual ValueBuilder Resolve(const Context& context, const Text& component,
                                     const Text& name) = 0;
        virtual const ComponentNames& Names() const = 0;
        struct Move {
            Text component, name;
            double speed = 0, ease_in = 0, ease_out = 0; // seconds, percent
            std::vector<double> sequence;
        };
        virtual void Animate(Move move) = 0;
        virtual void Alert(ComputedString lazy_message) = 0;
        struct Global {
            ValueBuilder value; // an error if there is none
            bool found = false;
        };
        virtual Global FindGlobalAttribute(const Context& context, const Text& name) = 0;
    };

    // ── The tree ──
    struct Name;
    struct Node {
        Context context;
        int depth = 1; // levels, with its own
        virtual ~Node() = default;
        virtual ValueBuilder Compile(IResolver& resolver) const = 0;
        virtual void EnumNames(std::vector<const Name*>&) const {} // in their order
    };
    using NodeRef = std::shared_ptr<const Node>;
    struct Constant : Node {
        std::optional<double> dbl_value; // none: a text
        Text source_value;               // a text still has its quotes
        ValueBuilder Compile(IResolver& resolver) const override;
    };
    struct Name : Node {
        Text component, name; // of an attribute; without a component it is the formula's own
        ValueBuilder Compile(IResolver& resolver) const override;
        void EnumNames(std::vector<const Name*>& names) const override { names.push_back(this); }
    };
    struct FuncCall : Node { // operators, too
        Text function;
        std::vector<NodeRef> args;
        ValueBuilder Compile(IResolver& resolver) const override;
        void EnumNames(std::vector<const Name*>& names) const override;
        ValueBuilder Fails(const std::string& msg) const
        {
            return AnimationError(context, msg).Lazy();
        }

    private:
        ValueBuilder FailsAsUnknown() const;
    };

    Parser(const ComponentNames& component_names, Context context);
    NodeRef Parse(Text source);

private:
    enum class EKind { Op, Name, Component, StringLiteral, EndOfText };
    struct Token {
        EKind kind = EKind::EndOfText;
        Text token;
    };
    struct Open;

    NodeRef ParseOnce();
    void MoveNext() { next = ReadToken(); }
    Token ReadToken();
    Token ReadLiteral();
    Token ReadOperator();

    NodeRef ParseStatements();
    NodeRef ParseExpression();
    NodeRef ParseOperand(std::vector<Open>& open);
    NodeRef Close(std::vector<Open>& open);
    void AddOperand(Open& in, NodeRef operand) const;
    void Join(Open& in, int level) const;
    NodeRef MakeName(Text component, Text name) const;
    NodeRef MakeConstant(std::optional<double> value, Text source_value) const;
    NodeRef MakeCall(Text function, std::vector<NodeRef> args) const;
    bool IsOp(TextView op) const { return next.kind == EKind::Op && next.token == op; }
    [[noreturn]] void Fail(const std::string& msg) const;

    const ComponentNames& component_names;
    Context context;
    Text source, lower_case;
    size_t at = 0;         // in the source
    Range component;       // the next one there
    Token next;            // not yet consumed
    size_t last_quote = 0; // where the last literal has ended; 0: nowhere
};
