import type { Gateway } from '../../gateway/gatewaySyncs';
import { subscribeToAll } from '../../state/subscribeToAll';
import { CHANNEL_GONE } from '../../vocabulary/community/communities';
import type { RunningCall } from './runningCall';

/**
 * Ends the call of a voice channel or a group to which the account no longer belongs, and a call with somebody whom the
 * person has blocked. The microphone would otherwise stay open among people who don't know of it, or shouldn't hear it.
 */
export function createMembership({ syncs, selfId, blockedIds }: Gateway, call: RunningCall) {
  const { communities, groups, people } = syncs;
  let stopAwaiting = () => {};

  const check = () => {
    const me = selfId();
    // Signing out also empties the lists, and ends the call by itself.
    if (me === null) return;
    const { voiceChannel, groupCall, withFriend } = call.state;
    if (withFriend && blockedIds().has(withFriend.userId)) call.leave();
    if (groupCall && !groups.api.all.has(groupCall.groupId)) call.leave();
    if (!voiceChannel) return;
    const { communityId, channelId } = voiceChannel;
    const community = communities.api.all.get(communityId);
    if (!community) call.leave();
    else if (!community.channels.some(({ id }) => id === channelId)) call.end(CHANNEL_GONE);
    else if (communities.api.voiceStates.get(channelId)?.includes(me)) stopAwaiting();
  };

  return {
    /**
     * To be called when this phone asks to join a voice channel; returns the function that ends the waiting. Once it
     * has been let in, a refusal ends nothing: it only answers the request that is repeated after a reconnect.
     */
    awaitEntry(channelId: string): () => void {
      // A refusal may name the channel, or nothing.
      const claims = [null, channelId].map((ref) =>
        communities.api.claimError('voice-join', ref, (error) => call.end(error)),
      );
      stopAwaiting = () => {
        for (const release of claims) release();
      };
      return stopAwaiting;
    },
    /** Returns the function that ends it. */
    start: () => subscribeToAll(communities, groups, people)(check),
  };
}
