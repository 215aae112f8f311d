/*
 * Gives each test a new movie with its token and object; the library is entered before the movie
 * is made and left only after it is disposed of.
 */
#pragma once

#include <gtest/gtest.h>

#include "kinemo/library.h"
#include "kinemo/movies.h"
#include "objectmodel/kinemo_object.h"
#include "objectmodel/movies/movie_object.h"

// One as a 16.16 fixed-point number.
constexpr Fixed normal = 0x10000;

// A movie of the library, and its object.
class MovieObjects : public testing::Test {
 protected:
  MovieObjects() {
    EnterMovies();
    movie = NewMovie(0);
    EXPECT_EQ(KMGetMovieObjectToken(&token, movie), noErr);
    KMOKinemoObject* root = nullptr;
    EXPECT_EQ(GetKinemoObject(&root), noErr);
    EXPECT_EQ(root->GetMovieObject(movie, &object), noErr);
  }
  ~MovieObjects() override {
    DisposeMovie(movie);
    ExitMovies();
  }

  Movie movie = nullptr;
  KMObjectToken token{};
  std::shared_ptr<KMOMovieObject> object;
};
