// Sample frames from a server, recorded while people ask the practice server for everything that it knows.
import { groupsIn, threadOf, threadsIn } from '../practice-server/chats/chatRecords';
import { communitiesIn } from '../practice-server/communities/communityRecords';
import { concerns } from '../practice-server/concerns';
import { type Client, Hub } from '../practice-server/hub';
import { Mailbox } from '../practice-server/people/mailbox';
import { openSession } from '../practice-server/people/sessions';
import { seed } from '../practice-server/seed';
import { createWorld } from '../practice-server/world';
import type { Frame } from '../src/vocabulary/chat/outbox';

const MOST_OF_A_TYPE = 4;

export interface Recorded {
  readonly selfId: string;
  readonly frames: readonly Frame[];
}

export function recordFrames(): Recorded {
  const world = createWorld();
  seed(world);
  const hub = new Hub(world, concerns, new Mailbox());
  const heard: Frame[] = [];
  const join = (name: string, send: (frame: Frame) => void): Client => {
    const account = [...world.accounts.values()].find((a) => a.displayName === name)!;
    const session = openSession(world, account.id);
    const client: Client = { account, session, presence: 'online', mobile: true, send, close() {} };
    hub.clients.add(client);
    return client;
  };
  const me = join('Ada', (frame) => heard.push(JSON.parse(JSON.stringify(frame))));
  const friend = join('Ben', () => {});
  for (const { welcome } of concerns) welcome?.(me, hub);

  const club = [...communitiesIn(world).values()].find(({ name }) => name === 'Lakeside Club')!;
  const [groupId = ''] = groupsIn(world).keys();
  const channel = club.channels[0]!;
  // Sends every type of request with all fields at once; each handler reads those that it needs.
  const ask = (from: Client, to: Client, key: string) => {
    const messageId = threadOf(world, key).messages.findLast((m) => m.fromUserId === from.account.id)?.id;
    const known = {
      toUserId: to.account.id,
      withUserId: to.account.id,
      userId: to.account.id,
      groupId,
      communityId: club.id,
      channelId: channel.id,
      messageId,
      body: 'Look at **this**, @Ada',
      newBody: 'Look at *that*',
      clientNonce: `n${heard.length}`,
      mentions: [{ userId: me.account.id, name: 'Ada' }],
      replyToId: messageId,
      emoji: '👍',
      add: true,
      pinned: true,
      isTyping: true,
      upToTs: world.now(),
      query: 'this',
      name: 'New',
      title: 'Party',
      description: 'Ours',
      status: 'busy',
      memberIds: [to.account.id],
      startsAt: world.now() + 3_600_000,
      endsAt: world.now() + 7_200_000,
      timezone: 'Europe/Berlin',
      kind: 'voice',
      roomId: 'room',
      rsvp: 'yes',
      code: 'CLUB',
      nonce: 'x',
      botId: 'bot-barista',
    };
    for (const { frames = {} } of concerns) {
      for (const [type, handle] of Object.entries(frames)) {
        // A request that deletes something would leave later ones nothing to ask about.
        if (/delete|remove|leave|revoke|ban|kick|hide|block/.test(type)) continue;
        try {
          handle(from, { type, ...known }, hub);
        } catch {
          // Not every handler copes with all these fields.
        }
      }
    }
  };
  for (const key of [...threadsIn(world).keys()]) {
    ask(friend, me, key);
    ask(me, friend, key);
  }

  const byType = new Map<string, Frame[]>();
  for (const frame of heard) {
    const some = byType.get(frame.type) ?? [];
    byType.set(frame.type, [...some, frame].slice(-MOST_OF_A_TYPE));
  }
  return { selfId: me.account.id, frames: [...byType.values()].flat() };
}
