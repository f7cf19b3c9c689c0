// Answers and switches that people press whatever the connection does, and then change their mind about. In the end the
// last press of each must count.
import { aiOf, draftList, newRequest, setPermission, tell } from '../practice-server/ai/aiRecords';
import { dmKey, groupsIn, threadOf } from '../practice-server/chats/chatRecords';
import { communitiesIn, newCommunity } from '../practice-server/communities/communityRecords';
import { addInvite } from '../practice-server/communities/invites';
import type { Hub } from '../practice-server/hub';
import { newId } from '../practice-server/ids';
import type { Account } from '../practice-server/people/accounts';
import { befriend, tellFriendLists } from '../practice-server/people/friends';
import { memberCard } from '../practice-server/people/presence';
import { addResident } from '../practice-server/seed';
import type { World } from '../practice-server/world';
import { aiPermissionVersion } from '../src/gateway/ai/views';
import { pick } from '../src/platform/doubles/dice';
import type { Device } from './device';
import type { Soak, SoakPart } from './soak';

interface Question {
  readonly about: string;
  /** Whether the screen shows the button for this answer now. */
  isOffered(gateway: Gateway, yes: boolean): boolean;
  press(gateway: Gateway, yes: boolean): void;
  /** "Yes" gives somebody access, so its button is disabled without a connection. */
  readonly yesNeedsConnection?: true;
  /** The answer that the server has; undefined while there is none. */
  outcome(): boolean | undefined;
  /** Whether this answer can't be changed once the server has it. The person is told so. */
  readonly cannotBeChanged?: (yes: boolean) => boolean;
}

type Gateway = Device['app']['phone']['gateway'];

/** Makes the server ask the account something. */
type Asking = (me: Account, hub: Hub) => Question;

const befriended = (me: Account, { world }: Hub, name: string): Account => {
  const friend = addResident(world, name);
  befriend(me, friend);
  return friend;
};

let asked = 0;

const request: Asking = (me, hub) => {
  const stranger = addResident(hub.world, `Stranger ${++asked}`);
  stranger.asked.add(me.id);
  tellFriendLists([me.id], hub);
  return {
    about: `the request of ${stranger.displayName}`,
    isOffered: ({ people }) => people.incoming.some(({ userId }) => userId === stranger.id),
    press: ({ people }, yes) => people.respondFriend(stranger.id, yes),
    outcome: () => (stranger.asked.has(me.id) ? undefined : me.friends.has(stranger.id)),
    cannotBeChanged: (yes) => !yes,
  };
};

const friendsAi: Asking = (me, hub) => {
  const friend = befriended(me, hub, `Friend ${++asked}`);
  tellFriendLists([me.id], hub);
  setPermission(me, newRequest(friend.id, hub.world.now()), hub);
  const shownBy = ({ aiPermissions }: Gateway['ai']) =>
    aiPermissions?.find(({ fromUserId }) => fromUserId === friend.id);
  const state = () => aiOf(me).permissions.get(friend.id)?.state;
  return {
    about: `the AI of ${friend.displayName}`,
    yesNeedsConnection: true,
    isOffered: ({ ai }) => shownBy(ai) !== undefined,
    press({ ai }, yes) {
      const shown = shownBy(ai)!;
      ai.setAiPermission(friend.id, yes, shown.state, aiPermissionVersion(shown));
    },
    outcome: () => (state() === 'pending' ? undefined : state() === 'allowed'),
    // After a restart the app doesn't know that a refusal was this person's own, and doesn't override it.
    cannotBeChanged: (yes) => !yes,
  };
};

const draft: Asking = (me, hub) => {
  const friend = befriended(me, hub, `Reader ${++asked}`);
  setPermission(friend, { ...newRequest(me.id, 1), state: 'allowed' }, hub);
  const id = newId();
  const body = `Draft ${asked}`;
  aiOf(me).drafts.push({ id, target: { kind: 'dm', userId: friend.id }, tokenName: 'Helper', body });
  tell(me, draftList, hub);
  const thread = dmKey(me.id, friend.id);
  return {
    about: `"${body}"`,
    isOffered: ({ ai }) => ai.aiDrafts?.some((one) => one.id === id) === true,
    press: ({ ai }, yes) => (yes ? ai.sendAiDraft(id) : ai.discardAiDraft(id)),
    outcome() {
      if (aiOf(me).drafts.some((one) => one.id === id)) return undefined;
      return threadOf(hub.world, thread).messages.some((message) => message.body === body);
    },
    cannotBeChanged: () => true,
  };
};

const block: Asking = (me, hub) => {
  const friend = befriended(me, hub, `Pest ${++asked}`);
  tellFriendLists([me.id], hub);
  return {
    about: `${friend.displayName} staying`,
    yesNeedsConnection: true,
    isOffered: ({ people }, yes) => people.blocked.some(({ userId }) => userId === friend.id) === yes,
    press: ({ people }, yes) => void (yes ? people.unblockUser(friend.id) : people.blockUser(friend.id)),
    outcome: () => !me.blocked.has(friend.id),
  };
};

const invite: Asking = (me, hub) => {
  const owner = addResident(hub.world, `Host ${++asked}`);
  const club = newCommunity(`Club ${asked}`, 'social', owner.id, hub.world.now());
  communitiesIn(hub.world).set(club.id, club);
  const { code } = addInvite(club, owner.id, hub.world.now());
  return {
    about: `joining ${club.name}`,
    isOffered({ communities }, yes) {
      communities.ensureInvitePreview(code);
      return yes && communities.inviteInfoByCode.has(code) && !communities.all.has(club.id);
    },
    press: ({ communities }) => communities.acceptCommunityInvite(code),
    outcome: () => club.members.has(me.id),
  };
};

const KINDS = [request, friendsAi, draft, block, invite];

/** The switches of an account, and of a group that it owns. */
function switches(me: Account, world: World): readonly Question[] {
  const group = { id: newId(), name: `Crew of ${me.displayName}`, ownerId: me.id, members: [memberCard(me)] };
  groupsIn(world).set(group.id, group);
  return [
    {
      about: 'read receipts',
      isOffered: () => true,
      press: ({ dms }, yes) => dms.setReadReceipts(yes),
      outcome: () => me.profile.readReceipts,
    },
    {
      about: 'any friend’s AI',
      yesNeedsConnection: true,
      isOffered: () => true,
      press: ({ people }, yes) => people.setAiAllowAll(yes),
      outcome: () => me.profile.aiAllowAll,
    },
    {
      about: 'members’ AIs in a group',
      yesNeedsConnection: true,
      isOffered: ({ groups }) => groups.all.has(group.id),
      press: ({ groups }, yes) => groups.setGroupAiPosts(group.id, yes),
      outcome: () => groupsIn(world).get(group.id)?.aiPosts === true,
    },
  ];
}

export function answers(): SoakPart {
  /** By device. Nobody is asked on two devices: while they are offline, neither can know whose answer is the last. */
  const questions = new Map<string, Question[]>();
  const answers = new Map<Question, boolean[]>();
  /** Not checked in the end: an answer that the line holds back may reach the server after a later one. */
  const mayBeOvertaken = new Set<Question>();

  const questionsOf = ({ name }: Device): Question[] => questions.get(name) ?? [];

  /** Returns false if the screen doesn't show this button now. */
  const press = (device: Device, question: Question, yes: boolean): boolean => {
    const { gateway } = device.app.phone;
    if (!question.isOffered(gateway, yes) || (yes && question.yesNeedsConnection && !gateway.authed))
      return false;
    question.press(gateway, yes);
    answers.set(question, [...(answers.get(question) ?? []), yes]);
    if (device.line.holdsBack) mayBeOvertaken.add(question);
    return true;
  };

  const answer: SoakPart['deeds'][number] = async (device, soak) => {
    const { roll } = soak;
    const own = questionsOf(device);
    if (own.length === 0) return undefined;
    const question = pick(roll, own);
    const yes = roll(2) === 0;
    if (!press(device, question, yes)) return undefined;
    const said = `says ${yes ? 'yes' : 'no'} to ${question.about}`;
    if (roll(2)) return said;
    // The answer reaches the server, but the response gets lost.
    if (roll(2)) device.line.still('down');
    if (roll(2)) await soak.pass(roll(2000));
    return press(device, question, !yes) ? `${said}, and thinks better of it` : said;
  };

  return {
    prepare(world, people) {
      for (const [name, id] of Object.entries(people))
        questions.set(`${name}'s phone`, [...switches(world.accounts.get(id)!, world)]);
    },
    deeds: [
      answer,
      answer,
      answer,
      (device, { roll, server: { hub, world } }) => {
        const question = pick(roll, KINDS)(world.accounts.get(device.userId)!, hub);
        questions.set(device.name, [...questionsOf(device), question]);
        return `is asked about ${question.about}`;
      },
    ],
    async check(soak: Soak) {
      const complaints: string[] = [];
      for (const [question, given] of answers) {
        if (mayBeOvertaken.has(question)) continue;
        const last = given.at(-1)!;
        const isBound = (yes: boolean) => yes !== last && question.cannotBeChanged?.(yes);
        const isRight = () => {
          const outcome = question.outcome();
          return outcome === last || (outcome !== undefined && given.some(isBound));
        };
        if (await soak.until(isRight)) continue;
        complaints.push(
          `It was said ${given.join(', ')} to ${question.about}, and it is ${question.outcome()}`,
        );
      }
      return complaints;
    },
  };
}
