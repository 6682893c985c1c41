/*
 * Checks how a list of records is matched with the service in both directions. A refresh marks
 * what the service has and adds what is new, while removeUnmarked() drops the rest in a step of
 * its own. In the other direction, syncList() uploads the records whose remoteDirty is set. The
 * tests work on the shared list myKeys and queue the service's answers beforehand.
 */
#include "records/record_lists.h"

#include "session_fixture.h"

namespace DaxelMeta {
namespace {

// Goes through recordsOf(), which leaves out null pointers in the list; reading record->id relies
// on that.
std::vector<int> idsOf(boost::shared_ptr<RecordList<AssetKey>> const& list)
{
    std::vector<int> ids;
    for (boost::shared_ptr<AssetKey> const& record : recordsOf(list))
        ids.push_back(record->id);
    return ids;
}

class RecordLists : public ServiceTest {
protected:
    static boost::shared_ptr<AssetKey> key(std::string const& asset, int id)
    {
        boost::shared_ptr<AssetKey> const key = listed(myKeys, id);
        key->asset = asset;
        key->remoteDirty = key->localDirty = false;
        return key;
    }
};

TEST_F(RecordLists, TakeOverWhatTheServiceHas)
{
    auto const same = key("same", 1), edited = key("edited", 2), gone = key("gone", 3), unsent = key("unsent", 0);
    auto const earlierTwin = key("twin", 4), laterTwin = key("twin", 5);
    auto const taken = key("taken", 6);
    myKeys->push_back(nullptr);
    edited->changed();
    edited->keymaterial = "mine";
    // The records in the answer carry no revision. With 0 here too, the first one differs in
    // nothing and must not become dirty.
    same->revision = laterTwin->revision = 0;
    answer("assetkey", 200, R"([
        {"id": 1, "record": {"asset": "same"}}, {"id": 2, "record": {"asset": "edited", "keymaterial": "theirs"}},
        {"id": 5, "record": {"asset": "twin"}}, {"id": 6, "record": {"asset": "taken", "keymaterial": "theirs"}},
        {"id": 8, "record": {"asset": "new"}}, {"id": 9, "record": {"asset": "foreign"}}])");

    RecordList<Asset> assets;
    for (char const* const urn : {"same", "edited", "gone", "unsent", "twin", "taken", "new"}) {
        assets.push_back(boost::make_shared<Asset>());
        assets.back()->urn = urn;
    }
    refreshListA(myKeys, URNMap<Asset>(boost::make_shared<RecordList<Asset>>(assets), false));
    EXPECT_THAT(idsOf(myKeys), testing::ElementsAre(1, 2, 3, 0, 4, 5, 6, 8, 9));
    // Ids 3 and 4 go because the answer lacks them, and 9 because no asset in the map has the urn
    // "foreign". The record with id 0 stays: the service can't list what it was never sent.
    removeUnmarked(*myKeys);
    EXPECT_THAT(idsOf(myKeys), testing::ElementsAre(1, 2, 0, 5, 6, 8));
    EXPECT_FALSE(same->localDirty) << "it has not changed";
    EXPECT_EQ(edited->keymaterial, "mine");
    EXPECT_TRUE(edited->remoteDirty);
    EXPECT_EQ(taken->keymaterial, "theirs");
    EXPECT_EQ((*myKeys)[4], taken) << "scripts hold the record";
}

TEST_F(RecordLists, KeepTheirRecordsWhenTheAnswerIsNoList)
{
    key("asset", 1);
    for (auto const& [body, message] : std::initializer_list<std::pair<char const*, char const*>>{
             {"{}", "HTTP Response is malformed"},
             {R"({"Message":"Try later"})", "Try later"},
             {R"([{"id":2},{"Message":"Try later"}])", "Try later"},
             {"[null]", "HTTP Response is malformed"},
         }) {
        answer("assetkey", 200, body);
        EXPECT_THAT([] { refreshList(myKeys); },
                    testing::Throws<DaxelException>(testing::Field(&DaxelException::message, message)));
        // Even the answer whose first entry is good adds nothing: id 2 doesn't get into the list
        // when the second entry is refused.
        EXPECT_THAT(idsOf(myKeys), testing::ElementsAre(1));
    }
    // An empty list, in contrast, is a valid answer and means that the uploaded record is gone.
    answer("assetkey", 200, "[]");
    refreshList(myKeys);
    removeUnmarked(*myKeys);
    EXPECT_THAT(idsOf(myKeys), testing::IsEmpty());
}

// Trouble with the service stops the upload, a record that it won't have doesn't.
TEST_F(RecordLists, UploadAllThatTheServiceTakes)
{
    for (int i = 1; i <= 4; ++i) {
        key("asset", i)->remoteDirty = true;
        myKeys->back()->signature = "signed";
    }
    auto const accept = [&](int i) { answer("assetkey/" + std::to_string(i), 200, (*myKeys)[i - 1]->toJSON(true)); };
    accept(1);
    answer("assetkey/2/", 404, R"({"Message":"Unknown"})");
    accept(3);
    answer("assetkey/4/", 500, "{}");
    // The 404 for record 2 doesn't keep record 3 from going up, whereas the 500 for record 4 ends
    // the pass with an exception.
    EXPECT_THROW(syncList(myKeys), DaxelException);
    EXPECT_THAT(service_.requests(), testing::SizeIs(4));
    accept(4);
    answer("assetkey/2/", 404, R"({"Message":"Unknown"})");
    EXPECT_THAT([] { syncList(myKeys); },
                testing::Throws<DaxelException>(testing::Field(&DaxelException::message, "HTTP Error: Unknown")));
    // Records 1 and 3 are clean by now. The refusal of record 2 is thrown after record 4 has had
    // its turn.
    EXPECT_THAT(service_.requests(), testing::ElementsAre("PUT assetkey/2/", "PUT assetkey/4/"));
    EXPECT_TRUE((*myKeys)[1]->remoteDirty);
}

} // namespace
} // namespace DaxelMeta
