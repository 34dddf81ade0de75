// The objects below a bucket's directory.
#pragma once

#include <string_view>
#include <vector>

#include "objstore/fs_dir.h"
#include "objstore/object_store.h"

namespace korvel::objstore {

// Every object whose key begins with `prefix`, in byte order of the keys. Directories that can't
// hold one aren't opened; symbolic links and temporary files are passed over.
IoResult<std::vector<ListedObject>> list_objects(const FsDir& root, std::string_view prefix);

}  // namespace korvel::objstore
