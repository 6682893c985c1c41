#include "json.h"

#include "log.h"

#include <boost/locale/encoding_utf.hpp>
#include <json/reader.h>
#include <json/writer.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <sstream>

namespace DaxelMeta {

namespace {

// Without what is no UTF-8. Escapes like "\udc00" make such texts, and with one in the session the host could neither
// read nor store it.
std::string wellFormed(std::string const& text)
{
    bool const isAscii = std::ranges::all_of(text, [](char character) { return (character & 0x80) == 0; });
    return isAscii ? text : boost::locale::conv::utf_to_utf<char>(text);
}

} // namespace

bool parse(std::string const& text, Json::Value& out)
{
    std::string errors;
    try {
        static Json::CharReaderBuilder const builder;
        std::unique_ptr<Json::CharReader> const reader(builder.newCharReader());
        if (reader->parse(text.data(), text.data() + text.size(), &out, &errors))
            return true;
    } catch (Json::Exception const& error) { // nested too deeply
        errors = error.what();
    }
    out = {}; // what came before the fault must not pass for the whole
    logLine(1, "DaxelMetadata - Failed to parse JSON - %s", errors.c_str());
    return false;
}

std::string signableText(Json::Value const& record)
{
    static std::unique_ptr<Json::StreamWriter> const writer([] {
        Json::StreamWriterBuilder builder;
        builder["indentation"] = "";
        builder["commentStyle"] = "None";
        builder["emitUTF8"] = true;
        return builder.newStreamWriter();
    }());
    std::ostringstream text;
    writer->write(record, &text);
    return std::move(text).str();
}

std::string compactText(Json::Value const& value)
{
    return signableText(value) + "\n";
}

Json::Value const& member(Json::Value const& value, char const* name)
{
    Json::Value const* const found = value.isObject() ? value.find(name, name + std::strlen(name)) : nullptr;
    return found ? *found : Json::Value::nullSingleton();
}

std::string textMember(Json::Value const& value, char const* name)
{
    Json::Value const& text = member(value, name);
    if (text.isNumeric())
        throw Json::LogicError(std::string("A number stands where text belongs: ") + name);
    return wellFormed(text.asString());
}

} // namespace DaxelMeta
