/*
 * Turns a batch of documents into one segment. Both build overloads convert to StoredDocument and
 * meet in build_segment, which sorts by identity, splits the batch into runs, inverts the runs in
 * parallel and then joins the results on the calling thread. A docno is a document's place after
 * the sort, so the sort has to precede everything that uses docnos.
 */
#include <algorithm>
#include <utility>

#include "base/fork_join.h"
#include "index/analyzer.h"
#include "index/document_inverter.h"
#include "index/index_segment.h"

namespace korvel::index {

namespace {

// Documents are analyzed in runs of about this many bytes of text: enough to keep a table of terms
// busy, few enough to occupy all threads.
constexpr uint64_t RUN_BYTES_MIN = SegmentBuilder::UNSHARED_TEXT_BYTES;
// 16 MiB. Large batches therefore give more runs than threads: 1 GiB on 8 threads makes about 64
// runs, not 8.
constexpr uint64_t RUN_BYTES_MAX = uint64_t{1} << 24;

// The vector is not carried over, and `length` stays 0 until the text is analyzed.
StoredDocument stored(IndexDocument&& document) {
  return {.hlc = document.hlc,
          .text = std::move(document.text),
          .identity = document.identity,
          .fields = std::move(document.fields)};
}

StoredDocument stored(const IndexDocument& document) {
  return {.hlc = document.hlc,
          .text = document.text,
          .identity = document.identity,
          .fields = document.fields};
}

// Where each run of documents begins, and behind the last the number of documents.
std::vector<size_t> split_into_runs(const std::vector<StoredDocument>& docs) {
  uint64_t total = 0;
  for (const StoredDocument& doc : docs) total += doc.text.size();
  const uint64_t run_bytes =
      std::clamp(total / base::ForkJoinPool::shared().threads(), RUN_BYTES_MIN, RUN_BYTES_MAX);
  std::vector<size_t> begins = {0};
  uint64_t bytes = 0;
  for (size_t i = 0; i < docs.size(); ++i) {
    bytes += docs[i].text.size();
    // A run closes with the document that reaches the target, so it can exceed it. With a target
    // of 10, sizes 4, 7 and 3 give the bounds 0, 2, 3. An empty batch leaves just the 0 and hence
    // no run.
    if (bytes >= run_bytes || i + 1 == docs.size()) {
      begins.push_back(i + 1);
      bytes = 0;
    }
  }
  return begins;
}

IndexSegment build_segment(std::vector<StoredDocument> docs, uint32_t analyzer_version) {
  // Stable, so that documents of equal identity keep the order in which they were handed in.
  std::stable_sort(docs.begin(), docs.end(), [](const StoredDocument& a, const StoredDocument& b) {
    return a.identity < b.identity;
  });

  const std::vector<size_t> runs = split_into_runs(docs);
  std::vector<PostingsMap> postings(runs.size() - 1);
  std::vector<StructureList> spans(docs.size());
  // Tasks share the vectors without a lock: each writes only its own run's postings and the
  // documents and spans of its own docnos.
  base::parallel_for(postings.size(), [&](size_t run) {
    size_t text_bytes = 0;
    for (size_t docno = runs[run]; docno < runs[run + 1]; ++docno)
      text_bytes += docs[docno].text.size();
    DocumentInverter inverter(text_bytes);
    // Reused across the run, so analyze has to replace the content; the length is taken from its
    // size.
    TokenList tokens;
    for (size_t docno = runs[run]; docno < runs[run + 1]; ++docno) {
      StoredDocument& doc = docs[docno];
      analyze::analyze(analyzer_version, doc.text, tokens);
      doc.length = static_cast<uint32_t>(tokens.size());
      spans[docno] = structure::build(doc.text, tokens);
      inverter.add_document(static_cast<uint32_t>(docno), tokens);
    }
    postings[run] = std::move(inverter).finish();
  });

  IndexSegment segment;
  segment.analyzer_version = analyzer_version;
  // The runs are passed in order, covering ascending docno ranges that do not overlap.
  segment.postings = PostingsMap::merge(std::move(postings));
  // Spans are pushed in docno order, and the lengths are read before the documents are moved away.
  for (size_t docno = 0; docno < docs.size(); ++docno) {
    segment.structure.push_document(std::move(spans[docno]));
    segment.total_len += docs[docno].length;
  }
  segment.docs = std::move(docs);
  return segment;
}

}  // namespace

IndexSegment SegmentBuilder::build(std::vector<IndexDocument> documents,
                                   uint32_t analyzer_version) {
  std::vector<StoredDocument> docs;
  docs.reserve(documents.size());
  for (IndexDocument& document : documents) docs.push_back(stored(std::move(document)));
  return build_segment(std::move(docs), analyzer_version);
}

// Copies what it keeps and leaves the caller's documents as they are. The pointers must not be
// null.
IndexSegment SegmentBuilder::build(std::span<const IndexDocument* const> documents,
                                   uint32_t analyzer_version) {
  std::vector<StoredDocument> docs;
  docs.reserve(documents.size());
  for (const IndexDocument* document : documents) docs.push_back(stored(*document));
  return build_segment(std::move(docs), analyzer_version);
}

}  // namespace korvel::index
