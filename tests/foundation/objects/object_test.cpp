/*
 * Checks the base that the library's objects share: reference counting through ZuPtr, lookup of
 * interfaces by number, iterators and containers that are objects themselves, and exceptions.
 * Counted objects report their birth and death to an integer in the test, which shows when the
 * last reference goes. The order of assignments matters in these tests, since each expected count
 * follows from the steps before it.
 */
#include "foundation/objects/shared_containers.h"

#include "helpers/stream_helpers.h"

#include <Brimcore/foundation/object_interfaces.h>

#include <gtest/gtest.h>

#include <thread>

namespace {

// Keeps a reference to the caller's counter, which must therefore outlive the object. The counter
// goes up in the constructor and down in the destructor, so it tells how many objects exist, not
// how many references.
class Counted : public ZuCounted<ZuObject> {
public:
    explicit Counted(int& living) : living_(living) { ++living_; }
    ~Counted() override { --living_; }
    void* getInterface(unsigned int) override { return nullptr; }

private:
    int& living_;
};

TEST(Object, LivesUntilItsLastReference)
{
    int living = 0;
    ZuPtr<Counted> first = makeObject<Counted>(living);
    EXPECT_EQ(first->addRef(), 2);
    EXPECT_EQ(first->release(), 1);
    // Assigning the pointer to itself, and then the raw pointer that it already holds, must not
    // let the count reach zero in between, or the only object would be destroyed.
    first = *&first;
    first = static_cast<Counted*>(first);
    EXPECT_EQ(living, 1);

    ZuPtr<ZuObject> const second = first;
    first = nullptr;
    EXPECT_EQ(living, 1);
    first = makeObject<Counted>(living);
    // A reference that came without a pointer to hold it
    first->addRef();
    ZuPtr<Counted> taken;
    // attach takes over the reference added above without counting it again, and attaching null
    // gives it back. The object stays alive through first, so two are living: this one and the one
    // in second.
    taken.attach(first);
    taken.attach(nullptr);
    EXPECT_EQ(living, 2);
    first = nullptr;
    EXPECT_EQ(living, 1);
    // Going through an empty pointer is reported as a status instead of touching memory at null.
    EXPECT_EQ(statusOf([&] { first->addRef(); }), ZuStatus::missingObject);
}

TEST(Object, IsSharedByThreads)
{
    int living = 0;
    ZuPtr<Counted> object = makeObject<Counted>(living);
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        // The capture by value gives each thread a reference of its own, while the copies in the
        // loop raise and lower the shared count from four threads at once.
        threads.emplace_back([object] {
            for (int round = 0; round < 10'000; ++round)
                ZuPtr<Counted> const copy = object;
        });
    }
    for (std::thread& thread : threads)
        thread.join();
    // A result of 2 means that just object itself and this call are counted; a lost update among
    // the 40,000 copies would leave another number or destroy the object early.
    EXPECT_EQ(object->addRef(), 2);
    object->release();
    threads.clear();
    object = nullptr;
    EXPECT_EQ(living, 0);
}

// Its constructor fails as an allocation would, so the test needs no real shortage of memory.
struct Greedy : ZuCounted<ZuObject> {
    Greedy() { throw std::bad_alloc(); }
    void* getInterface(unsigned int) override { return nullptr; }
};

TEST(Object, TurnsALackOfMemoryIntoAStatus)
{
    EXPECT_EQ(statusOf([] { makeObject<Greedy>(); }), ZuStatus::outOfMemory);
}

TEST(Object, AnswersWithThePartThatWasAskedFor)
{
    // The two bases lie at different addresses within one object, so a lookup has to adjust the
    // pointer and not merely cast it.
    struct Both : ZuCounted<ZuStream, ZuPasswordListener> {
        void* getInterface(unsigned int id) override { return partOf<ZuStream, ZuPasswordListener>(this, id); }
        unsigned int read(void*, unsigned int) override { return 0; }
        unsigned int write(void const*, unsigned int) override { return 0; }
        void flush() override {}
        unsigned long long seek(long long, ZU_SEEK_DIR, unsigned int) override { return 0; }
        bool isOpen() override { return true; }
        void close() override {}
        bool setSize(unsigned long long) override { return true; }
        unsigned int getStat(ZuStat*) override { return 0; }
        unsigned int onNeedPassword(ZuArchiveRootFolder*, ZuStat const&, unsigned int, unsigned int, unsigned int,
                                    ZuBuffer&, ZuPtr<ZuCertificateStore>*) override
        {
            // A value of its own shows that the call arrived in this override, which a wrongly
            // adjusted pointer would miss.
            return 42;
        }
    };
    ZuPtr<Both> const both = makeObject<Both>();
    ZuStream* const stream = both;
    auto* const listener = interfaceOf<ZuPasswordListener>(stream);
    ASSERT_TRUE(listener);
    ZuBuffer password;
    EXPECT_EQ(listener->onNeedPassword(nullptr, ZuStat(), 0, 0, 0, password, nullptr), 42);
    // Asking from the listener part must lead back to the very same stream address; an interface
    // that the object lacks, or a null pointer to ask, gives null.
    EXPECT_EQ(interfaceOf<ZuStream>(listener), stream);
    EXPECT_EQ(interfaceOf<ZuFileSystem>(stream), nullptr);
    EXPECT_EQ(interfaceOf<ZuStream>(static_cast<ZuStream*>(nullptr)), nullptr);
}

TEST(ObjectIterator, StartsAgainAfterAReset)
{
    int living = 0;
    auto const elements = makeObject<ObjectIterator<ZuPtr<Counted>>>();
    elements->push_back(makeObject<Counted>(living));
    elements->push_back(makeObject<Counted>(living));
    ZuPtr<Counted> const first = elements->next();
    EXPECT_TRUE(elements->next());
    EXPECT_FALSE(elements->next());
    // Past the end the iterator keeps answering with null until it is reset, and since it still
    // holds its elements it then begins with the first again.
    EXPECT_FALSE(elements->next());
    elements->reset();
    EXPECT_EQ(elements->next(), first);
}

TEST(SharedContainers, AreObjects)
{
    int living = 0;
    ZuPtr<ZuObject> held;
    {
        ZuPtr<ZuStreamStack> const streams = ZuStreamStack::create();
        streams->push(zuCreateMemoryStream(nullptr, 10));
        held = streams;
        auto const vector = makeObject<ZuSmartObject<std::vector<ZuPtr<Counted>>>>();
        vector->push_back(makeObject<Counted>(living));
        EXPECT_EQ(living, 1);
    }
    // The vector object went with the scope and released its element, while the stream stack lives
    // on because held refers to it.
    EXPECT_EQ(living, 0);
    EXPECT_EQ(held->getInterface(32), nullptr);
    EXPECT_EQ(held->addRef(), 2);
    held->release();
    // dynamic_cast needs a raw pointer, which the plus sign gets out of the ZuPtr.
    EXPECT_FALSE(dynamic_cast<ZuHashVector*>(+held));
    held = ZuHashVector::create();
    EXPECT_TRUE(dynamic_cast<ZuHashVector*>(+held)) << "contexts give back what they keep as plain objects";
}

TEST(Exception, CarriesWhatFailed)
{
    ZuException const plain(104);
    EXPECT_EQ(plain.getText(), nullptr);
    EXPECT_EQ(plain.getSourceFile(), nullptr);
    try {
        throw ZuFileException(302, L"/a/b", 2);
    } catch (ZuException const& caught) {
        // Copying into the base type keeps the status but not the file name, so the name is asked
        // of the caught reference instead.
        ZuException const copy = caught;
        EXPECT_EQ(copy.getStatus(), 302);
        EXPECT_EQ(dynamic_cast<ZuFileException const&>(caught).getFileName(), L"/a/b");
    }
    ZuException placed(4, L"text");
    placed.setSource("stream.cpp", 7);
    ZuException const copy = placed;
    // Wrapped in ZuString, the texts are compared by content, so the copy may hold them at other
    // addresses.
    EXPECT_EQ(ZuString(copy.getText()), L"text");
    EXPECT_EQ(ZuString(copy.getSourceFile()), L"stream.cpp");
    EXPECT_EQ(copy.getSourceLine(), 7);
}

} // namespace
