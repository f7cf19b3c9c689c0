import type { ConversationTarget } from '../../src/gateway/ai/records';
import { AI_CAP } from '../../src/vocabulary/aiTexts';
import { MAX_LONG_TEXT_LEN } from '../../src/vocabulary/limits';
import { groupsIn } from '../chats/chatRecords';
import { locateRef, type Place, post } from '../chats/threadFrames';
import { communitiesIn } from '../communities/communityRecords';
import type { Hub } from '../hub';
import { newId } from '../ids';
import { type Account, findByHandle } from '../people/accounts';
import { aiOf, draftList, holderOf, newRequest, record, setPermission, tell } from './aiRecords';

const refOf = (target: ConversationTarget): string =>
  target.kind === 'dm'
    ? `dm:${target.userId}`
    : target.kind === 'group'
      ? `group:${target.groupId}`
      : `chan:${target.channelId}`;

const allowsAi = (target: ConversationTarget, { world }: Hub): boolean =>
  target.kind === 'group'
    ? groupsIn(world).get(target.groupId)?.aiPosts === true
    : target.kind === 'channel' &&
      communitiesIn(world)
        .get(target.communityId)
        ?.channels.some((c) => c.id === target.channelId && c.aiPosts) === true;

interface Outcome {
  readonly outcome: 'sent' | 'held' | 'drafted' | 'refused';
  readonly message?: string;
}

const refused = (message: string): Outcome => ({ outcome: 'refused', message });

/** Posts the text of an AI tool, or holds it until the friend has agreed. */
export function deliver(
  owner: Account,
  tokenName: string,
  target: ConversationTarget,
  body: string,
  hub: Hub,
): Outcome {
  const place = locateRef(owner, refOf(target), hub);
  if (!place?.may.post) return refused('You can’t write there.');
  const send = (to: Place): Outcome => {
    post(to, { fromUserId: owner.id, body, ai: { tokenName } }, hub);
    return { outcome: 'sent' };
  };
  if (target.kind !== 'dm')
    return allowsAi(target, hub) ? send(place) : refused('Members’ AIs may not post there.');

  const friend = hub.world.accounts.get(target.userId)!;
  const now = hub.world.now();
  const given = aiOf(friend).permissions.get(owner.id);
  if (given?.state === 'allowed') return send(place);
  if (given && given.state !== 'pending')
    return refused(`${friend.displayName} doesn’t take messages from your AI.`);
  if (!given && friend.profile.aiAllowAll) {
    setPermission(friend, { ...newRequest(owner.id, now), state: 'allowed', decidedAt: now }, hub);
    return send(place);
  }
  const asked = given ?? newRequest(owner.id, now);
  setPermission(friend, { ...asked, waiting: [...asked.waiting, { tokenName, body }] }, hub);
  return { outcome: 'held', message: `${friend.displayName} is asked first. Your message waits.` };
}

/** Writes a message as an AI tool, on behalf of the token's owner. */
export function writeAsAi(secret: string, to: string, body: string, hub: Hub): Outcome {
  const holder = holderOf(secret, hub.world);
  if (!holder) return refused('This token is not valid.');
  const { owner, token } = holder;
  const friend = findByHandle(hub.world, to);
  const target: ConversationTarget | undefined = friend
    ? { kind: 'dm', userId: friend.id }
    : token.places.find((p) => refOf(p) === to);
  const needed = target?.kind === 'dm' ? AI_CAP.SEND_DM : AI_CAP.POST;
  const picked = target?.kind !== 'dm' || !token.recipients || token.recipients.includes(target.userId);
  if (!target || !(token.caps & needed) || !picked) return refused('This token may not write there.');
  if (!body.trim() || body.length > MAX_LONG_TEXT_LEN) return refused('That text is empty or too long.');
  const shownTarget = friend?.displayName ?? locateRef(owner, to, hub)?.title ?? '';
  if (token.askFirst) {
    aiOf(owner).drafts.push({ id: newId(), target, tokenName: token.name, body });
    tell(owner, draftList, hub);
    record(owner, token, 'drafted', shownTarget, hub);
    return { outcome: 'drafted' };
  }
  const result = deliver(owner, token.name, target, body, hub);
  const kind = result.outcome === 'held' ? 'dm-held' : target.kind === 'dm' ? 'dm-sent' : 'posted';
  if (result.outcome !== 'refused') record(owner, token, kind, shownTarget, hub);
  return result;
}
