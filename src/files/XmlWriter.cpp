/*
 * Builds the document as text in a buffer and hands it to the file in pieces, so a large export
 * needn't fit in memory. A start tag stays unclosed until a child, some content or its end
 * follows, which is how attributes can still be added and how an element without content becomes a
 * single tag. The stack of open names supplies the end tags and the indentation.
 */
#include "files/XmlWriter.h"

#include <cmath>

#include <fmt/compile.h>

constexpr size_t WORTH_WRITING = 1 << 20;

XmlWriter::XmlWriter(const engine::Path& path)
    : file(path), buffer(R"(<?xml version="1.0" encoding="utf-8" standalone="no"?>)")
{
}

// ── Elements ──

XmlWriter& XmlWriter::Start(std::string_view element)
{
    EndOfTag();
    Line();
    buffer += '<';
    buffer += element;
    open.emplace_back(element);
    in_tag = true;
    has_text = false;
    return *this;
}

XmlWriter& XmlWriter::Attribute(std::string_view name, std::string_view value)
{
    buffer += ' ';
    buffer += name;
    buffer += "=\"";
    Escaped(value);
    buffer += '"';
    return *this;
}

XmlWriter& XmlWriter::Attribute(std::string_view name, int64_t value)
{
    return Attribute(name, std::to_string(value));
}

void XmlWriter::End()
{
    // At least one element has to be open. The pop comes before the call of Line, which puts the
    // end tag at the indentation of its start tag.
    const std::string element = std::move(open.back());
    open.pop_back();
    if (std::exchange(in_tag, false)) {
        buffer += " />";
    } else {
        // After text the end tag follows directly, since a line break here would become part of
        // the content.
        if (!has_text)
            Line();
        buffer += "</" + element + ">";
    }
    has_text = false;
    if (buffer.size() > WORTH_WRITING)
        Flush();
}

void XmlWriter::Finish()
{
    while (!open.empty())
        End();
    Flush();
    file.Finish();
}

void XmlWriter::EndOfTag()
{
    if (std::exchange(in_tag, false))
        buffer += '>';
}

void XmlWriter::Line()
{
    buffer += '\n';
    buffer.append(2 * open.size(), ' ');
}

void XmlWriter::Flush()
{
    file.Write({reinterpret_cast<const uint8_t*>(buffer.data()), buffer.size()});
    buffer.clear();
}

// ── Content ──

void XmlWriter::Escaped(std::string_view text)
{
    for (char letter : text)
        switch (letter) {
        case '&':
            buffer += "&amp;";
            break;
        case '<':
            buffer += "&lt;";
            break;
        case '>':
            buffer += "&gt;";
            break;
        case '"':
            buffer += "&quot;";
            break;
        default:
            buffer += letter;
        }
}

void XmlWriter::Text(std::string_view text)
{
    EndOfTag();
    has_text = true;
    Escaped(text);
}

void XmlWriter::Numbers(std::span<const double> numbers)
{
    constexpr double TOO_LARGE = 1e15;
    EndOfTag();
    has_text = true;
    const char* between = "";
    for (double number : numbers) {
        buffer += between;
        between = " ";
        // NaN fails this comparison as well, so it goes to the other branch with the infinities
        // and comes out as 0.
        if (std::abs(number) < TOO_LARGE)
            fmt::format_to(std::back_inserter(buffer), FMT_COMPILE("{:.6f}"), number);
        else
            buffer += std::isnan(number) ? "0"
                      : number > 0       ? "99999999999999.9"
                                         : "-99999999999999.9";
        // Checked inside the loop because one list can be far longer than the buffer should grow.
        if (buffer.size() > WORTH_WRITING)
            Flush();
    }
}

void XmlWriter::Numbers(std::span<const int> numbers)
{
    EndOfTag();
    has_text = true;
    const char* between = "";
    for (int number : numbers) {
        fmt::format_to(std::back_inserter(buffer), FMT_COMPILE("{}{}"), between, number);
        between = " ";
        if (buffer.size() > WORTH_WRITING)
            Flush();
    }
}
