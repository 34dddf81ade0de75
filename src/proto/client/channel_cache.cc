/*
 * Looks up and opens channels under one mutex, so two threads asking for the same new URL share
 * one channel.
 */
#include "proto/client/channel_cache.h"

#include "base/result.h"

namespace korvel::proto {

std::expected<ChannelCache::Found, std::string> ChannelCache::find_or_open(const std::string& url) {
  const std::lock_guard lock(mutex_);
  if (const auto kept = channels_.find(url); kept != channels_.end())
    return Found{kept->second, {}};
  KORVEL_TRY(channel, RpcChannel::open(url, connect_bound_));
  channels_.emplace(url, channel);
  return Found{std::move(channel), connect_bound_};
}

void ChannelCache::forget(const std::string& url) {
  // Declared before the lock and so destroyed after it: the channel is let go with the mutex free.
  decltype(channels_)::node_type closed_after_the_lock;
  const std::lock_guard lock(mutex_);
  closed_after_the_lock = channels_.extract(url);
}

}  // namespace korvel::proto
