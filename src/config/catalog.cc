/*
 * Holds the table of settings: for each key its help text, kind, default, constraint and scope.
 * The table is built on the first call of catalog() and stays unchanged from then on, so the spans
 * and pointers handed out remain good while the process runs. Lookups scan it by exact key. A
 * second list names the keys whose setting is to be refused; it is separate from the table, and
 * the two are kept in step by hand. Nothing here reads or checks a configured value.
 */
#include "config/catalog.h"

#include <algorithm>
#include <array>
#include <string>
#include <vector>

#include "base/thread.h"

namespace korvel::config {
namespace {

// All 64 bits set. As the upper bound of a range it leaves only the lower one to matter:
// server.region_id, for example, excludes nothing but 0.
constexpr uint64_t U64_MAX = ~uint64_t{0};
// 24 * 3600 * 1000 milliseconds. It is the upper bound for most of the intervals between
// background rounds and for merge.quiet_window_ms. The sweep that seals tails has a lower bound of
// its own at the top, one hour, written out in its entry.
constexpr uint64_t DAY_MS = 86'400'000;

// serve_plan.cc has a list of the same words, whose order follows LeaseBackendKind. A word added
// only here would be offered by the catalog and then refused by serve as an unknown backend, so a
// new backend has to go into both lists and the enumeration.
constexpr std::string_view LEASE_BACKENDS[] = {"s3-cas", "k8s-lease"};
// Ordered from the fewest messages to the most. The default, info, is the middle one.
constexpr std::string_view LOG_LEVELS[] = {"error", "warn", "info", "debug", "trace"};
// The one entry that uses these words, query.default_consistency, is also in UNIMPLEMENTED_KEYS.
// The words therefore describe the setting in the catalog, while its help says that setting it is
// refused.
constexpr std::string_view CONSISTENCIES[] = {"eventual", "maximum_snapshot", "causal"};
// A segment keeps the metric it was built with, so a word removed or renamed here may still be the
// one that existing segments were made with.
constexpr std::string_view VECTOR_METRICS[] = {"cosine", "dot", "euclidean"};
// Off is a word of its own here and not the false of a flag, which leaves room for further ways to
// derive impacts.
constexpr std::string_view IMPACTS[] = {"tf", "off"};
// The default is zstd, which is not the first word; the entry names it, and the order here doesn't
// choose it. A data directory keeps the compression it was made with, so dropping a word affects
// directories that already use it.
constexpr std::string_view COMPRESSIONS[] = {"none", "lz4fast", "lz4", "snappy", "zstd", "flate"};
// The choice concerns the document text of segments that were fetched from the bucket, as the help
// of storage.text_locality tells.
constexpr std::string_view TEXT_LOCALITIES[] = {"local", "bucket"};

// A function and not a constant, since the number depends on the machine: 4 CPUs give 8 segments
// and 12 give 24. The argument 8 is the count assumed when the system tells none, which gives the
// 16 that the help of merge.max_segments promises, so change both together. It is asked once, when
// the catalog is built; a later change of the CPUs open to the process is not seen. Text or tests
// that pin the defaults can't pin this one.
uint64_t default_max_segments() { return 2 * base::available_cpus(8); }

// The helpers take the default before the help, while CatalogEntry has the help second and the
// value fourth, so the order changes on the way. A flag has no constraint, because both values of
// a bool are allowed, and no parameter for the scope: each flag is read at startup.
CatalogEntry flag(std::string_view key, bool value, std::string_view help) {
  return {key, help, SettingKind::Bool, value, std::monostate{}, SettingScope::Startup};
}

// Takes a Constraint and not just a range, so that an entry can go without bounds:
// storage.max_open_reader_bytes passes std::monostate. The default isn't compared with the
// constraint here, and a default outside its range compiles and goes into the catalog. Without a
// scope the setting belongs to the startup; the limits.* entries are the ones that pass another,
// ClusterRuntime.
CatalogEntry number(std::string_view key, uint64_t value, Constraint constraint,
                    std::string_view help, SettingScope scope = SettingScope::Startup) {
  return {key, help, SettingKind::U64, value, constraint, scope};
}

// Key, default and help are all string views, so two of them in the wrong order still compile. The
// default is copied into a std::string, which the entry then owns. There is no constraint: what
// the text must look like, such as host:port for an address, is told by the help alone. Where
// empty has a meaning of its own, the help says that too.
CatalogEntry text(std::string_view key, std::string_view value, std::string_view help) {
  return {key, help, SettingKind::Str, std::string(value), std::monostate{}, SettingScope::Startup};
}

// EnumWord gives the default a type of its own, apart from the plain std::string that text()
// stores, so the value itself tells a word from free text. Nothing here tests that the default is
// among the words: a misspelt one would compile and appear in the catalog as a default that its
// own list doesn't allow. The words come in as a view, so pass an array that lives as long as the
// program, like those above. Two entries pass a scope: log.level may change for a running node,
// query.default_consistency for a namespace.
CatalogEntry choice(std::string_view key, std::string_view value,
                    std::span<const std::string_view> words, std::string_view help,
                    SettingScope scope = SettingScope::Startup) {
  return {key, help, SettingKind::Enum, EnumWord{std::string(value)}, EnumWords{words}, scope};
}

// Each entry describes one key by itself, and a constraint can't look at a second setting. Rules
// between settings are kept elsewhere: that write.max_tail_docs must exceed write.seal_threshold
// stands in the help here, and plan_serve enforces it through check_tail_ceiling. In the same way
// node.accept_known_defects is only a bool here, and check_mode makes it the gate in front of
// bucket mode.
std::vector<CatalogEntry> build_catalog() {
  // Keys must be unique, because find_entry stops at the first match and a second entry of the
  // same name would stay hidden. Some help texts repeat the default in words, such as the one hour
  // of storage.gc.grace_ms for 3,600,000, so change the two together. A range that begins at 0
  // admits the 0 to which many of the texts give a special meaning, off or unbounded. The default
  // of write.seal_concurrency lies outside its range of 1 to 64 on purpose: 0 shows that it is
  // unset, so a test of defaults against ranges has to let it pass.
  return {
      number("node.heartbeat_interval_ms", 5000, U64Range{250, 300'000},
             "How often this node writes its liveness heartbeat into the shared bucket, in "
             "milliseconds. Other nodes treat it as not live once it has been silent for three "
             "intervals, judged by their own clock. Liveness is advisory: it steers placement "
             "and query fan-out, never who may write."),
      flag("node.accept_known_defects", false,
           "Gate in front of bucket mode. While false, serve refuses to start with a bucket, "
           "because bucket mode has known data-safety defects. True starts the node anyway; "
           "set it only for data that you can load again."),
      number("vector.prober_cache_mb", 64, U64Range{1, 65'536},
             "Budget in MiB for the probers of partitioned vector indexes, one per vector "
             "generation. A prober holds the centroids and a rotation of D x D floats, so wide "
             "embeddings need more. The cache never evicts its last entry and can't be switched "
             "off. It also keeps the leaves and the unpartitioned vectors that queries have read: "
             "vector queries are up to 30 times faster when all of them fit."),
      flag("query.stats_strict", false,
           "Retired switch; it governs nothing. It stays in this manual so that you can see "
           "where it went. Setting it is refused."),
      text("server.listen_addr", "127.0.0.1:50051",
           "Address and port on which the gRPC server listens. The default is reachable from "
           "this machine only. A change needs a restart; serve --listen overrides it."),
      text("server.advertise_addr", "",
           "Address under which peers and clients reach a node with a bucket, as host:port. It is "
           "used as it stands, so it must name the port, and in Kubernetes the pod's DNS name or "
           "IP address. Empty means the listen address, unless other hosts could not dial that: "
           "then serve refuses to start. serve --advertise overrides it."),
      text("server.data_dir", "./korvel-data",
           "Directory of the node's storage engine. It is fixed while the process lives, and "
           "two processes can't share one. serve --data-dir overrides it."),
      number("storage.cache_capacity_gb", 0, U64Range{0, 65'536},
             "Bound in GiB of the local segment cache of a node with a bucket. Beyond it the node "
             "evicts segments that are placed on other nodes; its own share stays in any case. 0 "
             "means unbounded. A node with a bound that shares the segments with nobody fetches "
             "one only when a query or a merge needs it, instead of as soon as it learns of it."),
      number("storage.replication_factor", 2, U64Range{0, 1024},
             "How many nodes keep each sealed segment warm: the first so many in the segment's "
             "rendezvous order over the live nodes. It governs speed, not durability, since the "
             "bucket holds every segment. 0 disables placement, and every node keeps everything."),
      flag("storage.p2p.hydration", false,
           "Whether a node asks the peers that hold a sealed segment for it before it reads "
           "the bucket. True saves bucket requests and costs the peers bandwidth."),
      number("storage.p2p.serve_concurrency", 2, U64Range{1, 64},
             "How many segment streams this node serves to its peers at once. A request beyond "
             "that is refused as busy at once, never queued, so that the peer can ask somewhere "
             "else."),
      number("storage.p2p.serve_mbps", 0, U64Range{0, 100'000},
             "Cap in megabits per second on all segment streams that this node serves to its "
             "peers, taken together. 0 means no cap."),
      number("storage.gc.interval_ms", 0, U64Range{0, DAY_MS},
             "Milliseconds between two passes of the background storage garbage collection, "
             "which runs on nodes with the indexer role. 0, the default, means never."),
      number("storage.gc.grace_ms", 3'600'000, U64Range{60'000, 604'800'000},
             "How long an unreachable object stays in quarantine before the garbage collection "
             "may delete it, in milliseconds. Each one is checked again right before it is "
             "deleted. The default of one hour is far longer than any write takes to make its "
             "objects reachable."),
      flag("storage.gc.apply", false,
           "Whether the background garbage collection deletes anything. While false it only "
           "reports what it would delete."),
      flag("merge.enabled", false,
           "Whether a node with a bucket and the writer or indexer role merges sealed segments in "
           "the background. Nothing else merges them: while it is false, and on a node without a "
           "bucket, they stay as they were sealed."),
      number("merge.sweep_interval_ms", 30'000, U64Range{0, DAY_MS},
             "Milliseconds between two rounds of the background merging; each round runs up to "
             "four merges in each namespace. 0 disables the rounds."),
      number("merge.target_docs", 65'536, U64Range{1024, 16'777'216},
             "How many documents a merged segment aims at. A merge takes the smallest segments "
             "first until together they reach the target, so that the result can exceed it by "
             "one input."),
      number("merge.max_segments", default_max_segments(), U64Range{2, 65'536},
             "How many sealed segments a namespace may have before the background merging "
             "proposes a merge. A query searches segments in parallel, so the default is twice "
             "the number of CPUs that this process may use, or 16 when the system doesn't tell "
             "that number."),
      number("merge.quiet_window_ms", 300'000, U64Range{0, DAY_MS},
             "How long no segment may have been sealed in a time bucket before its segments are "
             "merged, in milliseconds: merging a bucket that still receives writes is work done "
             "twice. Right after the start every bucket counts as just sealed. 0 disables the "
             "rule."),
      number("merge.bp_min_docs", 65'536, U64Range{64, 16'777'216},
             "Smallest merge, in documents of its result, that reorders documents by recursive "
             "graph bisection, which puts similar documents side by side and makes postings "
             "smaller. Smaller merges keep the order of their inputs. See merge.bp_ceiling_docs."),
      number("merge.bp_ceiling_docs", 0, U64Range{0, 16'777'216},
             "Largest merge, in documents of its result, that reorders documents by recursive "
             "graph bisection. The reordering holds the whole merge in memory, so it needs a "
             "ceiling. 0, the default, switches it off."),
      number("merge.stream_min_docs", 16'384, U64Range{1, 16'777'216},
             "From how many documents on a merge that keeps the order of its inputs builds its "
             "result as a stream instead of in memory. One of long documents always does. Both "
             "ways write the same bytes, unless index.impacts is off."),
      number("merge.stream_chunk_docs", 8192, U64Range{64, 1'048'576},
             "How many documents a streaming merge holds in memory at once. More is a little "
             "faster; this is what bounds its memory."),
      number("write.commit_timeout_ms", 10'000, U64Range{100, 600'000},
             "How long a routed write waits for its replicated commit before it is answered as "
             "unavailable, in milliseconds. Not built yet; setting it is refused."),
      number("write.prepare_recovery_ms", 30'000, U64Range{1000, 3'600'000},
             "Age in milliseconds after which a write that spans namespaces and was left without "
             "a commit is aborted. It must exceed write.commit_timeout_ms. Not built yet; "
             "setting it is refused."),
      choice("coordination.lease_backend", "s3-cas", LEASE_BACKENDS,
             "What decides which node may write to a namespace: s3-cas uses conditional writes "
             "on the bucket's lease object, k8s-lease uses Lease objects of Kubernetes, for "
             "stores whose conditional writes can't be trusted under contention. A node never "
             "falls back from one to the other, and all nodes of a cluster must use the same. "
             "The variable KORVEL_LEASE_BACKEND overrides this setting, and serve "
             "--lease-backend overrides both."),
      text("coordination.kubernetes.lease_namespace", "",
           "Kubernetes namespace of the Lease objects. Empty means the pod's own namespace, as "
           "its service account names it."),
      text("coordination.kubernetes.api_server", "",
           "Base URL of the Kubernetes API server. Empty means that it is found the way every "
           "pod finds it, through KUBERNETES_SERVICE_HOST and KUBERNETES_SERVICE_PORT."),
      number("coordination.kubernetes.request_timeout_ms", 5000, U64Range{100, 60'000},
             "Deadline of one call to the Kubernetes API for a writer lease, in milliseconds. "
             "Keep it well under the lifetime of a lease, which is 10 seconds, or one slow call "
             "loses it."),
      choice("log.level", "info", LOG_LEVELS,
             "How much this node logs, from errors only to every step.", SettingScope::NodeRuntime),
      choice("query.default_consistency", "maximum_snapshot", CONSISTENCIES,
             "Consistency of a query that names none. Not built yet; setting it is refused.",
             SettingScope::NamespaceRuntime),
      choice("vector.metric", "cosine", VECTOR_METRICS,
             "How vector search measures similarity. It applies to segments sealed or merged from "
             "then on: each segment keeps the metric that it was built with, so choose it before "
             "you load data."),
      number("vector.ivf.min_vectors", 4096, U64Range{1, 4'294'967'296},
             "From how many vectors on a sealed segment gets a partitioned index. Smaller "
             "segments, and documents that are not sealed yet, are scanned exactly, which is as "
             "fast there and misses nothing."),
      number("vector.ivf.nprobe", 8, U64Range{1, 65'536},
             "How many partitions of a vector index a search looks into. More finds more of the "
             "true neighbours and takes longer. Larger segments have more partitions: raise it "
             "with their size."),
      number("vector.ivf.secondary_multiplier", 64, U64Range{0, 4096},
             "A search for the best k re-scores k times this many candidates of its 1-bit codes "
             "with the 8-bit codes before it compares the vectors themselves; 0 disables that "
             "stage. Not built yet; setting it is refused."),
      number("vector.ivf.refine_multiplier", 16, U64Range{1, 1024},
             "A search for the best k re-scores k times this many candidates exactly, from the "
             "vectors themselves. Not built yet; setting it is refused."),
      number("vector.recall.target_permille", 950, U64Range{0, 1000},
             "Share of the true ten nearest neighbours that vector search should find, in "
             "permille. Not built yet; setting it is refused."),
      number("vector.recall.interval_ms", 60'000, U64Range{0, DAY_MS},
             "Milliseconds between two samplings of the recall of vector search; 0 disables "
             "them. Not built yet; setting it is refused."),
      number("vector.recall.samples", 20, U64Range{1, 10'000},
             "How many stored vectors one sampling of the recall tries in each namespace. Not "
             "built yet; setting it is refused."),
      number("vector.recall.max_nprobe", 256, U64Range{1, 65'536},
             "The most partitions that the recall control may let a search look into. Not built "
             "yet; setting it is refused."),
      text("model.embed.artifact_dir", "",
           "Directory of the embedding model: model.onnx, tokenizer.json and the manifest.json "
           "that pins their digests and holds known answers. Only a node with the model role "
           "loads it; empty means none. When the model doesn't reproduce its known answers, the "
           "node refuses to start."),
      text("model.sparse.artifact_dir", "",
           "Directory of the model that expands text into weighted terms, laid out and checked "
           "like model.embed.artifact_dir. While it is empty, sparse queries are scored on the "
           "impacts that sealing derives from term frequencies."),
      text("model.rerank.artifact_dir", "",
           "Directory of the cross-encoder that reranks results, laid out and checked like "
           "model.embed.artifact_dir. While it is empty, queries that ask for reranking are "
           "refused."),
      number("write.seal_threshold", 256, U64Range{1, 1'048'576},
             "How many unsealed documents in a namespace's in-memory tail trigger a seal, and how "
             "many one seal takes. A higher number makes larger segments and fewer of them. The "
             "first query after a write indexes only what is new of the tail. serve "
             "--seal-threshold overrides it."),
      number("write.seal_workers", 2, U64Range{1, 8},
             "How many background workers seal tails. One namespace is sealed by one worker at a "
             "time, so more of them help only when several namespaces are written."),
      number("write.seal_queue_depth", 1, U64Range{1, 1024},
             "How many namespaces may wait for a seal while all workers are busy. The write that "
             "triggers one more seal runs it before it is answered, which slows writers down to "
             "the speed of sealing."),
      number("write.seal_sweep_interval_ms", 2000, U64Range{0, 3'600'000},
             "Milliseconds between two rounds that seal the tails which have not grown since the "
             "round before, however short, and those which have reached write.seal_threshold or "
             "write.seal_bytes. 0 disables the rounds: a namespace whose seal has failed then "
             "takes no writes until a restart."),
      number("write.seal_concurrency", 0, U64Range{1, 64},
             "How many seals may build a segment in memory at once in the whole process, which "
             "bounds the memory of sealing. Left unset, shown as 0, it is a quarter of the CPUs, "
             "at least 2 and at most 8."),
      number("write.tail_drain_window_ms", 60'000, U64Range{1000, 600'000},
             "How large a namespace's unsealed backlog may grow, as the milliseconds that "
             "sealing it would take: the ceiling is this window times the measured sealing rate, "
             "so it follows the machine. write.max_tail_docs sets a fixed ceiling instead."),
      number("write.max_tail_docs", 0, U64Range{0, 10'000'000},
             "Fixed ceiling on the documents in a namespace's unsealed tail; it must exceed "
             "write.seal_threshold. 0 means a ceiling that adapts, see "
             "write.tail_drain_window_ms."),
      number("write.seal_wait_ms", 5000, U64Range{100, 120'000},
             "How long a write waits before it is answered as overloaded, in milliseconds: for "
             "room in a tail that is at its ceiling, or, once it is stored, for a running seal of "
             "its namespace. Retry such a write with the same mutation id."),
      number("write.seal_bytes", 16'777'216, U64Range{0, 4'294'967'296},
             "How many bytes of text in the tail trigger a seal even below write.seal_threshold "
             "documents, so that large documents can't fill the memory. 0 disables this trigger."),
      number("storage.max_open_readers", 4096, U64Range{8, 1'048'576},
             "How many table files the storage engine keeps ready to be read at once, with their "
             "block indexes and bloom filters in memory. Any other is opened anew by the query "
             "that needs it. It doesn't take a file descriptor for each."),
      number("storage.max_open_reader_bytes", 1'073'741'824, std::monostate{},
             "Budget in bytes for what open table files keep in memory, their block indexes and "
             "bloom filters. The least recently used are closed first. 0 disables this bound and "
             "leaves storage.max_open_readers."),
      choice("index.impacts", "tf", IMPACTS,
             "Whether sealing also writes impacts derived from term frequencies, which sparse "
             "queries are scored on. Off saves their space; sparse queries find nothing in "
             "segments without them. Streaming merges write them in any case; see "
             "merge.stream_min_docs."),
      choice("storage.compression", "zstd", COMPRESSIONS,
             "How data blocks are compressed. The first start on an empty data directory decides: "
             "a directory keeps what it was made with, whatever this says later. The default is "
             "the smallest at a fair speed, lz4 reads faster."),
      number("storage.data_block_kib", 16, U64Range{1, 1024},
             "Size in KiB that a data block aims at before compression. Larger blocks compress "
             "better; a single read has to unpack more. Like storage.compression, it is decided by "
             "the first start on an empty data directory."),
      choice("storage.text_locality", "local", TEXT_LOCALITIES,
             "Where the document text of segments fetched from the bucket lives on this node. "
             "Local keeps it here. Bucket saves that disk space and reads the text from the "
             "bucket for each document that a query returns."),
      number("diag.memory_interval_ms", 60'000, U64Range{0, DAY_MS},
             "Milliseconds between two lines about the memory of the whole process that serve "
             "prints; 0 means never. Not built yet; setting it is refused."),
      number("storage.block_cache_mb", 512, U64Range{16, 65'536},
             "Budget in MiB of the storage engine's cache of unpacked data blocks. It is the "
             "first thing to raise on a machine with memory to spare."),
      number("storage.segment_base_cache_mb", 192, U64Range{8, 1'048'576},
             "Budget in MiB of the cache of decoded segment bases, which every query on a "
             "segment needs. A full cache takes in one new base in eight, in place of those that "
             "were not used lately."),
      number("storage.lane_cache_mb", 32, U64Range{1, 1'048'576},
             "Budget in MiB of the cache of short lists of postings and what else belongs to "
             "single terms. A full cache goes on serving most of what it has, and takes in new "
             "terms slowly until the old ones are no longer asked for."),
      number("write.decisions_history", 4096, U64Range{16, 1'048'576},
             "How many recent commit decisions of writes that span namespaces are remembered. "
             "Not built yet; setting it is refused."),
      number("write.dedup_history", 4096, U64Range{16, 1'048'576},
             "How many recent mutation ids each namespace remembers, so that a retried write "
             "isn't applied twice. A retry older than that is written again."),
      number("query.anytime_budget", 0, U64Range{0, 1'000'000'000},
             "How many postings a sparse query may examine in each sealed segment before it "
             "stops early and says so; 0 disables the budget. Not built yet; setting it is "
             "refused."),
      number("query.anytime_min_df", 100'000, U64Range{0, U64_MAX},
             "Summed document frequency of a query's terms above which query.anytime_budget "
             "applies. Not built yet; setting it is refused."),
      number("query.pff.sentence_weight_permille", 0, U64Range{0, 10'000},
             "What the proximity-weighted form of BM25 adds for terms in the same sentence, in "
             "permille; 0 disables it. Not built yet; setting it is refused."),
      number("query.pff.title_weight_permille", 0, U64Range{0, 10'000},
             "What the proximity-weighted form of BM25 adds for terms under the same heading, in "
             "permille; 0 disables it. Not built yet; setting it is refused."),
      number("query.result_cache_mb", 16, U64Range{0, 65'536},
             "Budget in MiB of the cache of query results. A result is reused for the same query "
             "until the node learns of a change, which it does at once when it writes the "
             "namespace itself. 0 disables the cache."),
      text("query.peers", "",
           "Addresses of the peers that take part in a distributed query, separated by commas. "
           "Not built yet; setting it is refused. Nodes find each other through the bucket."),
      number("server.region_id", 1, U64Range{1, U64_MAX},
             "Number of the region, stamped into new document versions. Not built yet; setting "
             "it is refused."),
      text("analyzer.patterns.file", "",
           "File of pattern rules whose matches are indexed like words. Not built yet; setting "
           "it is refused."),
      flag("tier.cold.enabled", false,
           "Whether old data moves to a cold storage tier. Not built yet; setting it is refused."),
      text("tier.cold.kind", "local",
           "Where the cold tier lives: local for a directory, s3 for a bucket. Not built yet; "
           "setting it is refused."),
      text("tier.cold.root", "",
           "Directory or key prefix of the cold tier. Not built yet; setting it is refused."),
      number("tier.cold.min_age_ms", 3'600'000, U64Range{0, U64_MAX},
             "How old the newest entry of a part must be before the part may move to the cold "
             "tier, in milliseconds. Not built yet; setting it is refused."),
      number("tier.cold.mover_interval_ms", 30'000, U64Range{0, DAY_MS},
             "Milliseconds between two rounds that move parts to the cold tier; 0 disables them. "
             "Not built yet; setting it is refused."),
      number("model.query.max_inflight", 4, U64Range{1, 4096},
             "How many model calls for queries may run at once before further ones are refused "
             "as overloaded. Not built yet; setting it is refused."),
      number("model.frontier.max_pending", 1024, U64Range{1, 1'048'576},
             "How many jobs may wait in front of a model before further ones are refused. Not "
             "built yet; setting it is refused."),
      text("model.embed.source", "",
           "Where the embedding model is fetched from when it is first needed. Not built yet; "
           "setting it is refused."),
      text("model.embed.endpoint", "",
           "Address of a remote model server that does the embedding in place of a local model. "
           "It is not used by a node that loads model.embed.artifact_dir."),
      text("model.embed.goldens_manifest", "",
           "Manifest whose known answers a remote model server must reproduce before it embeds "
           "documents. Not built yet; setting it is refused."),
      number("limits.max_top_k", 10'000, U64Range{1, 1'000'000},
             "The most results that a query may ask for; a selection has 10,000 at most in any "
             "case. It isn't checked where the nodes of a cluster answer together.",
             SettingScope::ClusterRuntime),
      number("limits.max_document_bytes", 4'194'304, U64Range{1, 1'073'741'824},
             "Meant as the largest document that a write may contain, in bytes, but it governs "
             "nothing: a document is bounded only by the 32 MiB of a request.",
             SettingScope::ClusterRuntime),
      number("limits.max_regex_expansion", 1024, U64Range{1, 1'048'576},
             "Meant as the number of terms that one regular expression or wildcard in a query may "
             "stand for in a segment, but it governs nothing: the bound is always 1024, though "
             "the refusal names this setting.",
             SettingScope::ClusterRuntime),
      number("limits.max_operator_cardinality", 256, U64Range{1, 65'536},
             "Meant as the number of operands that one operator of a query may have, but it "
             "governs nothing: the bound is always 256, though the refusal names this setting.",
             SettingScope::ClusterRuntime),
      number("limits.max_query_captures", 64, U64Range{0, 65'536},
             "Meant as the number of variables that one query may capture, but it governs "
             "nothing: the bound is always 64, though the refusal names this setting.",
             SettingScope::ClusterRuntime),
  };
}

// Each key here has an entry in the catalog whose help says that setting it is refused. When such
// a setting gets built, remove its key here and that sentence there; when one is announced early,
// add both. A misspelt key compiles and matches nothing, and is_unimplemented then returns false
// for the setting that was meant. Settings that merely govern nothing, such as
// limits.max_document_bytes, are not listed, since their help promises no refusal. std::to_array
// counts the keys itself, so a new one needs no change of a size.
constexpr auto UNIMPLEMENTED_KEYS = std::to_array<std::string_view>({
    "query.stats_strict",
    "tier.cold.enabled",
    "tier.cold.kind",
    "tier.cold.min_age_ms",
    "tier.cold.mover_interval_ms",
    "tier.cold.root",
    "vector.recall.interval_ms",
    "vector.recall.max_nprobe",
    "vector.recall.samples",
    "vector.recall.target_permille",
    "query.anytime_budget",
    "query.anytime_min_df",
    "model.embed.goldens_manifest",
    "model.frontier.max_pending",
    "write.commit_timeout_ms",
    "write.decisions_history",
    "write.prepare_recovery_ms",
    "query.pff.sentence_weight_permille",
    "query.pff.title_weight_permille",
    "query.peers",
    "server.region_id",
    "analyzer.patterns.file",
    "model.embed.source",
    "model.query.max_inflight",
    "diag.memory_interval_ms",
    "vector.ivf.refine_multiplier",
    "vector.ivf.secondary_multiplier",
    "query.default_consistency",
});

}  // namespace

// The array above is local to this source file, so other code reaches it through this span, which
// carries the length along. constinit makes the compiler prove that the span is set before any
// code runs; even the initializer of a global in another source file can read it without depending
// on the order of initialization. The array has static storage, so the view can't outlive it.
constinit const std::span<const std::string_view> UNIMPLEMENTED = UNIMPLEMENTED_KEYS;

// Returns a view of the one table, in the order in which build_catalog lists the entries. Callers
// may keep the span, or pointers into it, because the vector is const and so never moves its
// elements. The exception is code that runs while static objects are being destroyed at exit.
std::span<const CatalogEntry> catalog() {
  // Built on the first call and not at program start, so a caller that is itself a global's
  // initializer still finds a complete table. The language makes this first call safe from several
  // threads at once: one builds, the others wait. Later calls only hand out the view, and
  // available_cpus isn't asked again through them.
  static const std::vector<CatalogEntry> ENTRIES = build_catalog();
  return ENTRIES;
}

// Returns null for a key that the catalog doesn't have, so test the result before using it. The
// key must match in full and in case: merge.enabled is found, Merge.Enabled and merge are not. A
// key in UNIMPLEMENTED has an entry as well, so a result that isn't null doesn't yet mean that the
// setting may be set; is_unimplemented answers that.
const CatalogEntry* find_entry(std::string_view key) {
  const auto entries = catalog();
  // The projection compares only the key of each entry. The scan is linear and expects no sorting,
  // so new entries can stand wherever they read best.
  const auto found = std::ranges::find(entries, key, &CatalogEntry::key);
  // The dereference comes after the test for the end, where there is no element. &* turns the
  // iterator into a plain pointer to the entry in the static table, not to a copy, so it stays
  // usable after the local span is gone.
  return found == entries.end() ? nullptr : &*found;
}

// False means only that the key isn't on the list, not that it exists: a key unknown to the
// catalog gives false as well. Code that has to tell a mistyped key from a usable one must ask
// find_entry too.
bool is_unimplemented(std::string_view key) {
  // The comparison is exact and by whole key, so tier.cold, the common start of five listed keys,
  // doesn't match.
  return std::ranges::find(UNIMPLEMENTED, key) != UNIMPLEMENTED.end();
}

}  // namespace korvel::config
