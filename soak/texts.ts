// Messages between people: each appears exactly once and in its order, on the server and on every screen.
import { dmKey, groupsIn, threadOf } from '../practice-server/chats/chatRecords';
import { unreadOf } from '../practice-server/chats/threads';
import { communitiesIn, newCommunity } from '../practice-server/communities/communityRecords';
import { newId } from '../practice-server/ids';
import { befriend } from '../practice-server/people/friends';
import { memberCard } from '../practice-server/people/presence';
import type { World } from '../practice-server/world';
import type { Chat } from '../src/gateway/chats/chat';
import { pick } from '../src/platform/doubles/dice';
import { type PendingSend, pendingRowStatus } from '../src/vocabulary/chat/pendingRows';
import type { Device } from './device';
import type { Soak, SoakPart } from './soak';

interface Place {
  readonly name: string;
  /** The conversation's key on the server. */
  readonly key: string;
  readonly members: readonly string[];
  /** The conversation as one device has it. */
  on(device: Device): Chat;
}

function open({ history }: Chat): void {
  history.setActive(true);
  history.request();
}

function makePlaces(world: World, people: Readonly<Record<string, string>>): readonly Place[] {
  const members = Object.values(people);
  const accounts = members.map((id) => world.accounts.get(id)!);
  const [ada, ben] = accounts as [(typeof accounts)[0], (typeof accounts)[0]];
  befriend(ada!, ben!);
  const group = {
    id: newId(),
    name: 'Group',
    ownerId: ada!.id,
    members: accounts.map((account) => memberCard(account)),
  };
  groupsIn(world).set(group.id, group);
  const club = newCommunity('Club', 'social', ada!.id, world.now());
  for (const id of members.slice(1)) club.members.set(id, { roleIds: [] });
  communitiesIn(world).set(club.id, club);
  const channelId = club.channels.find(({ kind }) => kind === 'text')!.id;
  const couple = [ada!.id, ben!.id];
  return [
    {
      name: 'their conversation',
      key: dmKey(ada!.id, ben!.id),
      members: couple,
      on: ({ app, userId }) =>
        app.phone.gateway.chat({ kind: 'dm', id: couple.find((id) => id !== userId)! }),
    },
    {
      name: 'the group',
      key: `group:${group.id}`,
      members,
      on: ({ app }) => app.phone.gateway.chat({ kind: 'group', id: group.id }),
    },
    {
      name: 'the channel',
      key: `chan:${channelId}`,
      members,
      on: ({ app }) => app.phone.gateway.chat({ kind: 'channel', id: channelId, communityId: club.id }),
    },
  ];
}

export function texts(): SoakPart {
  let places: readonly Place[] = [];
  let written = 0;
  /** What each device has written in each place, in order. */
  const expected = new Map<string, string[]>();
  const orderOf = (device: Device, place: Place): string[] => {
    const key = `${device.name} at ${place.name}`;
    const order = expected.get(key) ?? [];
    expected.set(key, order);
    return order;
  };

  const placesOf = ({ userId }: Device) => places.filter(({ members }) => members.includes(userId));
  const stored = ({ server }: Soak, { key }: Place) => threadOf(server.world, key).messages;

  /** Messages that were refused or retried by hand; these may have moved to a later place. */
  const outOfOrder = new Set<string>();
  const takenBack = new Set<string>();
  const removedIds = new Set<string>();
  const wronglyFailed: string[] = [];
  /** The time of the newest message read in each place. A restarted app begins anew. */
  const readUpTo = new WeakMap<Device['app'], Map<Place, number>>();

  const retry = (soak: Soak, device: Device, place: Place, { nonce, body }: PendingSend) => {
    if (stored(soak, place).some((m) => m.clientNonce === nonce)) {
      wronglyFailed.push(`${device.name} saw "${body}" fail, which is stored`);
    }
    place.on(device).unsent.retry(nonce);
    outOfOrder.add(body);
  };

  const somewhere = (device: Device, soak: Soak) => {
    const place = pick(soak.roll, placesOf(device));
    return { place, chat: place.on(device) };
  };

  const write: SoakPart['deeds'][number] = (device, soak) => {
    const { place, chat } = somewhere(device, soak);
    const body = `${++written} from ${device.name}`;
    // Right after its start the app doesn't know any conversation yet.
    if (!device.app.phone.gateway.people.friends.length && !device.app.phone.gateway.groups.all.size)
      return undefined;
    chat.send(body);
    orderOf(device, place).push(body);
    return `writes ${written} at ${place.name}`;
  };

  /**
   * After a reconnect, finds devices whose unread counts differ from the server's, and reading that the server never
   * heard of.
   */
  async function wronglyUnread(soak: Soak): Promise<readonly string[]> {
    const complaints: string[] = [];
    for (const { line } of soak.devices) line.cut();
    for (const device of soak.devices) {
      const { userId } = device;
      const account = soak.server.world.accounts.get(userId)!;
      for (const place of placesOf(device)) {
        const thread = threadOf(soak.server.world, place.key);
        const shown = () => place.on(device).unread;
        const counted = () => unreadOf(thread, account).unread;
        if (!(await soak.until(() => device.isOnline && shown() === counted()))) {
          complaints.push(`${device.name} counts ${shown()} unread at ${place.name}, not ${counted()}`);
        }
        const read = readUpTo.get(device.app)?.get(place) ?? 0;
        const known = thread.reads.get(userId)?.upTo ?? 0;
        if (thread.messages.some((m) => m.fromUserId !== userId && known < m.ts && m.ts <= read)) {
          complaints.push(`The server never heard how far ${device.name} has read at ${place.name}`);
        }
      }
    }
    return complaints;
  }

  return {
    prepare(world, people) {
      places = makePlaces(world, people);
    },
    deeds: [
      write,
      write,
      write,
      (device, soak) => {
        const { place, chat } = somewhere(device, soak);
        open(chat);
        return `opens ${place.name}`;
      },
      (device, soak) => {
        const { place, chat } = somewhere(device, soak);
        const newest = chat.history.messages.at(-1);
        if (newest && !chat.history.hasMoreNewer) {
          chat.markRead(newest.ts);
          readUpTo.set(device.app, new Map(readUpTo.get(device.app)).set(place, newest.ts));
        }
        chat.history.setActive(false);
        return `reads and leaves ${place.name}`;
      },
      (device, soak) => {
        const { place, chat } = somewhere(device, soak);
        chat.history.loadOlder();
        return `scrolls up at ${place.name}`;
      },
      (device, soak) => {
        const { place, chat } = somewhere(device, soak);
        const all = stored(soak, place);
        if (all.length === 0) return undefined;
        chat.history.jumpTo?.(pick(soak.roll, all).id);
        return `jumps into the past of ${place.name}`;
      },
      (device, soak) => {
        const { place, chat } = somewhere(device, soak);
        const own = chat.history.messages.filter((m) => m.fromUserId === device.userId);
        if (own.length === 0) return undefined;
        const { id, body } = pick(soak.roll, own);
        chat.remove(id);
        removedIds.add(id);
        takenBack.add(body);
        return `takes "${body}" back at ${place.name}`;
      },
      (device, soak) => {
        const { place, chat } = somewhere(device, soak);
        const failed = chat.unsent.sends.find((row) => pendingRowStatus(row) === 'failed');
        if (!failed) return undefined;
        retry(soak, device, place, failed);
        return `tries "${failed.body}" again at ${place.name}`;
      },
      ({ app }) => {
        const next = app.appState.current() === 'active' ? 'background' : 'active';
        app.appState.become(next);
        return `goes ${next}`;
      },
    ],
    faults: [
      (_device, { roll, server, devices }) => {
        const [kind, refusal] = pick(roll, [
          ['dm-send', 'dm-rejected'],
          ['group-send', 'group-rejected'],
          ['channel-send', 'channel-rejected'],
        ] as const);
        server.mischief.answer(kind, ({ clientNonce, toUserId, body }) => {
          // A copy of the text may be held back on a line: the message would then be both refused and stored.
          if (devices.some(({ line }) => line.holdsBack)) return undefined;
          outOfOrder.add(String(body));
          return { type: refusal, clientNonce, toUserId, reason: 'throttled' };
        });
        return `the server will refuse a ${kind}`;
      },
    ],

    settle(soak) {
      let isCalm = true;
      for (const device of soak.devices) {
        for (const place of placesOf(device)) {
          const chat = place.on(device);
          const { sends: pending } = chat.unsent;
          if (pending.length === 0) continue;
          isCalm = false;
          // Waits until nothing is being sent: until then, a failed message may still turn out to have arrived.
          if (pending.some((row) => pendingRowStatus(row) === 'sending')) continue;
          for (const row of pending) if (pendingRowStatus(row) === 'failed') retry(soak, device, place, row);
          // Goes to the newest messages: one that was sent while reading older ones shows only there.
          open(chat);
        }
      }
      return isCalm;
    },

    async check(soak) {
      const complaints = [...wronglyFailed];
      for (const place of places) {
        const left = () => stored(soak, place).filter(({ id }) => removedIds.has(id));
        await soak.until(() => left().length === 0);
        for (const { body } of left())
          complaints.push(`${place.name} still has "${body}", which was taken back`);
        const bodies = stored(soak, place).map((m) => m.body);
        for (const device of soak.devices) {
          const stays = (body: string) => !takenBack.has(body);
          const wanted = orderOf(device, place).filter(stays);
          const found = bodies.filter((body) => body.endsWith(` from ${device.name}`)).filter(stays);
          const inOrder = (list: readonly string[]) => [
            ...list.filter((body) => !outOfOrder.has(body)),
            ...list.filter((body) => outOfOrder.has(body)).sort(),
          ];
          if (inOrder(wanted).join('\n') !== inOrder(found).join('\n')) {
            const what = difference(inOrder(wanted), inOrder(found));
            complaints.push(`${place.name} has of ${device.name}: ${what}`);
          }
        }
      }
      complaints.push(...(await wronglyUnread(soak)));
      for (const device of soak.devices) {
        for (const place of placesOf(device)) {
          const all = stored(soak, place).map((m) => m.body);
          const chat = () => place.on(device);
          const shown = () => chat().history.messages.map((m) => m.body);
          open(chat());
          const isWhole = await soak.until(() => {
            if (chat().history.hasMore) chat().history.loadOlder();
            return (
              chat().history.isLoaded &&
              !chat().history.hasMore &&
              !chat().history.hasMoreNewer &&
              shown().join('\n') === all.join('\n')
            );
          });
          if (!isWhole) complaints.push(`${device.name} shows at ${place.name}: ${difference(all, shown())}`);
          const newest = chat().newest;
          if (newest !== undefined && (newest?.body ?? '') !== (all.at(-1) ?? '')) {
            complaints.push(`${device.name} lists ${place.name} with "${newest?.body}"`);
          }
        }
      }
      return complaints;
    },
  };
}

/** Describes where two lists begin to differ. */
function difference(wanted: readonly string[], found: readonly string[]): string {
  const at = wanted.findIndex((body, i) => body !== found[i]);
  const from = at < 0 ? wanted.length : at;
  const some = (list: readonly string[]) => list.slice(from, from + 4).join(', ') || 'nothing';
  return `${found.length} texts for ${wanted.length}; after ${from}: ${some(found)}. Wanted: ${some(wanted)}`;
}
