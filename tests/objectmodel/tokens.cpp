#include "host/components.h"
#include "objectmodel/kinemo_object.h"
#include "objectmodel/tree/component_objects.h"
#include "objectmodel/tree/token_table.h"
#include "tests/objectmodel/objects.h"

namespace {

std::int32_t answerNothing(ComponentMessage, OSType, OSType, std::uint32_t, Word) { return 0; }

// A component that keeps what it is told about itself as an object.
struct Scriptable {
  KMObjectToken token{}, parent{};
};
Scriptable* scriptable;

ComponentResult getInfo(Word, Word, Word, Word, Word, Word flags) {
  *flags.to<std::uint32_t*>() = 0xA;
  return noErr;
}
ComponentResult getProperty(Word, Word, Word property, Word, Word value, Word) {
  *value.to<KMObjectToken*>() = property.to<OSType>() == 'tokn' ? scriptable->token : scriptable->parent;
  return noErr;
}
ComponentResult setProperty(Word, Word, Word property, Word, Word value) {
  (property.to<OSType>() == 'tokn' ? scriptable->token : scriptable->parent) =
      *value.to<const KMObjectToken*>();
  return noErr;
}

}  // namespace

TEST(Tokens, AreCountedFrom100AndUsedAgainAfterTheLast) {
  KMObjectTokenTable table(0, KMObjectToken{0xFFFFFFFE});
  KMObjectPrivateRef owner{};
  KMObjectToken token{};
  const ObjectDescription description{rootObject, answerNothing, 0};
  EXPECT_EQ(table.NewToken(&token, &owner, description), paramErr) << "there is no root yet";
  EXPECT_EQ(table.RegisterToken(rootObject, &owner, description), noErr);
  EXPECT_EQ(table.RegisterToken(KMObjectToken{101}, &owner, description), noErr);
  EXPECT_EQ(table.RegisterToken(KMObjectToken{101}, &owner, description), paramErr);
  for (const std::uint32_t expected : {0xFFFFFFFEu, 100u, 102u}) {
    EXPECT_EQ(table.NewToken(&token, &owner, description), noErr);
    EXPECT_EQ(token, KMObjectToken{expected});
    EXPECT_NE(static_cast<std::uint32_t>(owner), expected);
    EXPECT_EQ(table.tokenOf(owner), token);
  }
}

TEST(Tokens, BelongToAComponentByAllItsNames) {
  KMObjectTokenTable table(0);
  KMObjectPrivateRef owner{};
  KMObjectToken token{}, other{};
  EXPECT_EQ(table.RegisterToken(rootObject, &owner, {noObject, answerNothing, 0}), noErr);
  const auto instance = [](std::intptr_t number) { return Word(number).to<ComponentInstance>(); };
  const ComponentInstance alias = instance(20);
  EXPECT_EQ(table.NewTokenForComponent(&token, &owner, rootObject, instance(10), &alias, 1), noErr);
  for (const ComponentInstance name : {instance(10), alias}) {
    EXPECT_EQ(table.NewTokenForComponent(&other, &owner, rootObject, name, nullptr, 0), noErr);
    EXPECT_EQ(other, token);
  }
  EXPECT_EQ(table.InvalidateToken(owner), noErr);
  EXPECT_EQ(table.NewTokenForComponent(&other, &owner, rootObject, alias, nullptr, 0), noErr);
  EXPECT_NE(other, token);
}

TEST(Tokens, AreGivenToComponentsBelowTheMovieThatIsLookedAt) {
  Scriptable properties;
  scriptable = &properties;
  const ComponentOperation operations[] = {
      {-11, receiveCall<getInfo>}, {-12, receiveCall<getProperty>}, {-13, receiveCall<setProperty>}};
  const Component component =
      RegisterComponent({{'test', 'objt', 'test', 0, 0}, 1, "Scriptable", operations, {}});
  ComponentInstance instance = nullptr;
  ASSERT_EQ(OpenAComponent(component, &instance), noErr);
  KMObjectToken token{};
  EXPECT_EQ(KMGetObjectTokenForComponent(&token, instance), noErr);
  EXPECT_EQ(token, KMObjectToken{}) << "no movie is being looked at";
  const TestObject movie;
  {
    const ComponentsJoinMovie joining(movie.token);
    EXPECT_EQ(KMGetObjectTokenForComponent(&token, instance), noErr);
  }
  EXPECT_NE(token, KMObjectToken{});
  EXPECT_EQ(token, properties.token);
  EXPECT_EQ(properties.parent, movie.token);
  KMObjectToken again{};
  EXPECT_EQ(KMGetObjectTokenForComponent(&again, instance), noErr);
  EXPECT_EQ(again, token);

  // The movie goes, and the component joins another one.
  KMOKinemoObject* root = nullptr;
  ASSERT_EQ(GetKinemoObject(&root), noErr);
  root->tokens().invalidateBelow(movie.token);
  EXPECT_EQ(KMGetObjectTokenForComponent(&again, instance), invalidObject);
  const TestObject next;
  {
    const ComponentsJoinMovie joining(next.token);
    EXPECT_EQ(KMGetObjectTokenForComponent(&again, instance), noErr);
  }
  EXPECT_NE(again, token);
  EXPECT_EQ(properties.token, again);
  EXPECT_EQ(properties.parent, next.token);
  CloseComponent(instance);
}

TEST(Tokens, ArePrintedAsATree) {
  const TestObject movie("movie"), track("track", movie.token);
  const WatchingHandler handler("handler", track.token, handlesBubbling, 'prop');
  static std::string text;
  const auto keep = [](const char* piece, std::int32_t length) { text.append(piece, length); };
  EXPECT_EQ(_KMPrintObjectTree(movie.token, 0, keep), noErr);
  EXPECT_EQ(text,
            "   Object ID 100\n     valid     : true\n     component : false\n\n"
            "      Object ID 101\n        valid     : true\n        component : false\n"
            "\n        Message Handlers\n"
            "          class    : prop\n          ID       :    0\n          valid    : true\n"
            "          bubbling : true\n          capture  : false\n\n\n");
  EXPECT_EQ(_KMPrintObjectTree(noObject, 0, keep), invalidObject);
}
