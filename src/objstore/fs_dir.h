// A directory inside a bucket, held open. Everything in it is reached by name relative to the open
// directory and never through a symbolic link, so that no link in the tree can lead a read or a
// write out of the bucket.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "base/file.h"
#include "objstore/fs_steps.h"

namespace korvel::objstore {

// Names are single components, without "/" and NUL bytes. Any number of threads may use one object.
class FsDir {
 public:
  // `path` is absolute and canonical: a symbolic link anywhere in it is an error.
  static IoResult<std::shared_ptr<const FsDir>> open(std::string_view path,
                                                     std::shared_ptr<FsHooks> hooks);
  IoResult<std::shared_ptr<const FsDir>> open_dir(const std::string& name) const;

  const std::string& path() const { return path_; }
  int fd() const { return directory_.fd(); }

  // Device and inode.
  using Id = std::pair<uint64_t, uint64_t>;
  IoResult<Id> id() const;

  // A regular file for reading, with its size.
  struct OpenObject {
    base::File file;
    uint64_t size;
  };
  IoResult<OpenObject> open_object(const std::string& name) const;
  // Whether anything has this name, a dangling link included.
  bool contains(const std::string& name) const;

  IoStatus create_dir(const std::string& name) const;
  IoStatus remove_object(const std::string& name) const;
  // Makes creations, renames and removals in this directory durable.
  IoStatus sync() const;

 private:
  friend class TempObject;

  FsDir(std::string path, base::File directory, std::shared_ptr<FsHooks> hooks)
      : path_(std::move(path)), directory_(std::move(directory)), hooks_(std::move(hooks)) {}

  std::string path_of(std::string_view name) const;

  std::string path_;
  base::File directory_;
  std::shared_ptr<FsHooks> hooks_;
};

// The bytes of a coming object, on disk under a temporary name that listings hide. What hasn't
// become an object at the end of the scope is removed.
class TempObject {
 public:
  static IoResult<TempObject> write(std::shared_ptr<const FsDir> dir, const std::string& leaf,
                                    std::string_view bytes);

  TempObject(TempObject&& other) noexcept
      : dir_(std::move(other.dir_)), leaf_(std::move(other.leaf_)), name_(std::move(other.name_)) {}
  TempObject& operator=(TempObject&&) = delete;
  ~TempObject() { discard(); }

  // Takes the object's name, replacing what had it.
  IoStatus replace_object();
  // Takes the object's name if nothing has it; fails with EEXIST otherwise.
  IoStatus create_object();
  // Removes the temporary name. What fails here leaves a hidden file behind and nothing worse.
  void discard();

 private:
  TempObject(std::string leaf, std::string name) : leaf_(std::move(leaf)), name_(std::move(name)) {}

  std::shared_ptr<const FsDir> dir_;  // null while the temporary name doesn't exist
  std::string leaf_;
  std::string name_;
};

}  // namespace korvel::objstore
