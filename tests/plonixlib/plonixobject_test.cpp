#include <gmock/gmock.h>
#include <plonix/plonixobject.h>
#include <zelk/inifile.h>

#include <thread>

#include "support/bytes.h"
#include "support/mutate.h"
#include "support/print.h"

using namespace plonix;
using namespace testing;

namespace {

PlonixObject ObjectWith(const OptionMap& values, const UID& parent = UID::Null)
{
    return PlonixObject({UID(/*generate=*/true), parent, plonix::Values(values)});
}

std::string BinaryFormOf(const PlonixObject& object)
{
    return test::Written([&](OutStream& out) { object.Send(out); });
}

void ReadObject(PlonixObject& object, const std::string& record)
{
    test::BytesIn in(record);
    object.Read(in);
}

void ExpectSameObject(const PlonixObject& actual, const PlonixObject& expected)
{
    EXPECT_EQ(actual.ID(), expected.ID());
    EXPECT_EQ(actual.Parent(), expected.Parent());
    EXPECT_EQ(actual.GetValues().ToMap(), expected.GetValues().ToMap());
}

TEST(PlonixObject, NamesIgnoreCaseAndKeepTheirFirstSpelling)
{
    PlonixObject object;
    object.Set("Zeta", "1");
    object.Set("alpha", "2");
    object.Set("Middle", "3");
    object.Set("ZETA", "4");

    EXPECT_EQ(object.Get("zeta"), "4");
    EXPECT_THAT(object.GetNames(), ElementsAre("alpha", "ID", "Middle", "Parent", "Zeta"));
    EXPECT_TRUE(object.Clear("MIDDLE"));
    EXPECT_FALSE(object.Clear("Middle"));
    EXPECT_THAT(object.GetValues().ToMap(), ElementsAre(Pair("alpha", "2"), Pair("Zeta", "4")));
}

TEST(PlonixObject, ReservedNamesAddressTheIDs)
{
    const UID parent(/*generate=*/true);
    PlonixObject object;
    EXPECT_TRUE(object.Set("PARENT", parent.ToString()));

    EXPECT_EQ(object.Parent(), parent);
    EXPECT_EQ(object.Get("id"), object.ID().ToString());
    EXPECT_FALSE(object.Has("Parent"));
    EXPECT_TRUE(object.IsDefault());

    EXPECT_TRUE(object.Clear("parent"));
    EXPECT_FALSE(object.Clear("parent"));
    EXPECT_TRUE(object.Set("ID", "not an ID"));
    EXPECT_FALSE(object.ID());
}

TEST(PlonixObject, InheritsAlongTheChainButComparesOnlyWithTheParent)
{
    const PlonixObject grandparent = ObjectWith({{"Cores", "8"}});
    const PlonixObject parent = ObjectWith({{"Mode", "fast"}}, grandparent.ID());
    PlonixObject::Insert(grandparent);
    PlonixObject::Insert(parent);
    PlonixObject child = ObjectWith({{"Mode", "slow"}}, parent.ID());

    EXPECT_EQ(child.Get("Cores"), "8");
    EXPECT_EQ(child.Get("Cores", /*inherit=*/false), "");
    EXPECT_FALSE(child.Set("Mode", "fast"));
    EXPECT_TRUE(child.IsDefault());
    EXPECT_EQ(child.Get("Mode"), "fast");
    EXPECT_TRUE(child.Set("Mode", "Fast"));
    EXPECT_TRUE(child.Set("Cores", "8"));
    EXPECT_TRUE(PlonixObject::CompareToParent(parent.ID(), "mode", "FAST", /*exact=*/false));

    child.Clear("Mode");
    EXPECT_TRUE(PlonixObject::Erase(parent.ID()));
    EXPECT_FALSE(PlonixObject::Erase(parent.ID()));
    EXPECT_EQ(child.Get("Mode"), "");
}

TEST(PlonixObject, ACycleOfParentsEndsTheSearch)
{
    PlonixObject object;
    object.SetParent(object.ID());
    PlonixObject::Insert(object);
    EXPECT_EQ(object.Get("Missing"), "");
}

TEST(PlonixObject, InsertMergesAndReplaceOverwrites)
{
    const UID parent(/*generate=*/true);
    const PlonixObject first = ObjectWith({{"A", "1"}, {"B", "1"}});
    PlonixObject second = ObjectWith({{"b", "2"}}, parent);
    second.SetID(first.ID());

    PlonixObject::Insert(first);
    PlonixObject::Insert(second);
    const PlonixObject merged = PlonixObject::Find(first.ID());
    EXPECT_THAT(merged.GetValues().ToMap(), ElementsAre(Pair("A", "1"), Pair("B", "2")));
    EXPECT_EQ(merged.Parent(), parent);

    PlonixObject::Replace(second);
    ExpectSameObject(PlonixObject::Find(first.ID()), second);
    EXPECT_THROW(PlonixObject::Insert(PlonixObject(/*generateID=*/false)), Exception);
}

TEST(PlonixObject, CopiesAreIndependent)
{
    PlonixObject object = ObjectWith({{"Old", "/OLD/old"}});
    const PlonixObject copy = object;
    object.Replace("old", "new", /*exact=*/false);

    EXPECT_EQ(object.Get("Old"), "/new/new");
    EXPECT_EQ(copy.Get("Old"), "/OLD/old");
}

TEST(PlonixObject, ConcurrentWritesToDifferentValuesAreAllKept)
{
    constexpr int k_Writers = 4, k_ValuesEach = 100;
    PlonixObject object;
    {
        vector<std::jthread> writers;
        for (int writer = 0; writer < k_Writers; ++writer) {
            writers.emplace_back([&object, writer] {
                for (int i = 0; i < k_ValuesEach; ++i) {
                    const String name = std::to_string(i * k_Writers + writer);
                    i % 2 ? void(object.Set(name, name)) : object.Merge(ObjectWith({{name, name}}));
                    EXPECT_EQ(PlonixObject(object).Get(name), name);
                }
            });
        }
    }
    EXPECT_EQ(object.GetValues().Size(), k_Writers * k_ValuesEach);
}

TEST(PlonixObject, AnyValueSurvivesTheBinaryAndObjectForms)
{
    const PlonixObject object = ObjectWith({{"Bytes", String("\0\xff\x01", 3)},
                                            {"Empty", ""},
                                            {"Large", String('x', 70000)},
                                            {"Lines", " a\r\nb\n "},
                                            {"Syntax", R"({"a":"b\",c=}\)"}},
                                           UID(/*generate=*/true));

    PlonixObject fromBinary;
    ReadObject(fromBinary, BinaryFormOf(object));
    ExpectSameObject(fromBinary, object);

    PlonixObject fromString = ObjectWith({{"Stale", "1"}});
    fromString.Load(object.ToString());
    ExpectSameObject(fromString, object);

    fromString.Load(R"({"Name":"first","name":"last","a":"\n"})");
    EXPECT_EQ(fromString.Get("Name"), "last");
    EXPECT_EQ(fromString.Get("a"), "\\n");

    fromString.Load("{}");
    EXPECT_TRUE(fromString.IsDefault());
    EXPECT_EQ(fromString.ID(), object.ID());
}

TEST(PlonixObject, ReadKeepsHeldValuesAndTheFirstOfDuplicates)
{
    const UID id(/*generate=*/true);
    PlonixObject object = ObjectWith({{"Name", "held"}});
    ReadObject(object,
               test::Fields(uint8_t{1}, id, UID::Null, 4u, "z", "first", "Name", "read", "Z",
                            "second", "a", "1"));

    EXPECT_EQ(object.ID(), id);
    EXPECT_THAT(object.GetValues().ToMap(),
                ElementsAre(Pair("a", "1"), Pair("Name", "held"), Pair("z", "first")));
}

TEST(PlonixObject, ReadsTheOldBinaryForm)
{
    const UID id(/*generate=*/true), parent(/*generate=*/true);
    PlonixObject object = ObjectWith({{"Name", "held"}, {"Other", "1"}}, parent);
    ReadObject(object, test::Fields(uint8_t{0}, id, "name", "note"));

    ExpectSameObject(object,
                     PlonixObject({id, parent,
                                   plonix::Values(OptionMap{
                                       {"Name", "name"}, {"Note", "note"}, {"Other", "1"}})}));
}

TEST(PlonixObject, AFailedReadChangesNothing)
{
    const PlonixObject original = ObjectWith({{"Held", "1"}});
    PlonixObject object = original;
    EXPECT_THAT([&] { ReadObject(object, "\x02"); },
                Throws<Exception>(Property(&Exception::Error, Err::ReadFailed)));

    test::Mutate(BinaryFormOf(ObjectWith({{"A", "1"}, {"Note", "two"}})), [&](const auto& record) {
        object = original;
        try {
            ReadObject(object, record);
        } catch (const Exception&) {
            ExpectSameObject(object, original);
        }
    });
}

TEST(PlonixObject, LoadsASectionOverItsValues)
{
    const PlonixObject saved = ObjectWith({{"A", "saved"}}, UID(/*generate=*/true));
    IniFile file;
    file.InsertSection("Object");
    saved.Save(file);

    PlonixObject object = ObjectWith({{"A", "held"}, {"B", "held"}});
    object.Load(file);
    EXPECT_EQ(object.ID(), saved.ID());
    EXPECT_EQ(object.Parent(), saved.Parent());

    file.SetValue("id", String("not an ID"));
    object.Load(file);
    EXPECT_EQ(object.ID(), saved.ID());
    EXPECT_THAT(object.GetValues().ToMap(), ElementsAre(Pair("A", "saved"), Pair("B", "held")));
}

}
