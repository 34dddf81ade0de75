/*
 * Parses the query in the chosen dialect and prints either the tree with its key or the key alone.
 * Both parsers give the same type, so all that follows is shared.
 */
#include "cli/parse_command.h"

#include <cstdio>

#include <fmt/core.h>

#include "base/assert.h"
#include "dsl/cqp_parser.h"
#include "dsl/lucene_parser.h"

namespace korvel::cli {

int run_parse(const Parse& arguments) {
  const auto parsed = arguments.dialect == Dialect::Lucene ? dsl::lucene::parse(arguments.query)
                                                           : dsl::cqp::parse(arguments.query);
  if (!parsed) {
    // The error is rendered against the query text, which it quotes with a marker under the faulty
    // part.
    fmt::print(stderr, "{}\n", parsed.error().render(arguments.query));
    return 1;
  }
  const auto key = parsed->digest();
  KORVEL_ASSERT(key.has_value(), "the parsers refuse queries without a digest");
  if (arguments.key_only) {
    fmt::print("{}\n", key->to_hex());
  } else {
    fmt::print("{}\ncache_key: {}\n", parsed->debug_text(), key->to_hex());
  }
  return 0;
}

}  // namespace korvel::cli
