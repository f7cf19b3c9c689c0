// A device that signed in later lacks the keys of earlier media. Another device that has such a key wraps it again for
// the new one; the server only passes wrapped keys on and can't open them.
import type { Client, Hub } from '../hub';
import type { Account } from '../people/accounts';
import type { DeviceKey, Session } from '../people/sessions';
import { part, type World } from '../world';

/** Something whose key is wrapped separately for each device: a server copy or a channel's epoch. */
export interface Locked {
  /** Wrapped keys by the id of the device key. */
  readonly wraps: Map<string, string>;
  /** The type of the frame that asks a device to wrap the key for another one. */
  readonly askType: string;
  /** The fields that identify the key in that frame. */
  readonly name: object;
  mayOpen(account: Account, hub: Hub): boolean;
  /** Tells a device that its wrapped key has arrived. */
  tell(client: Client, wrap: string): void;
}

interface Need {
  readonly lock: Locked;
  readonly key: DeviceKey;
  /** The device keys whose owners have been asked. */
  readonly asked: Set<string>;
}

const needsIn = part((_: World): Need[] => []);
const ITEMS_PER_FRAME = 50;

export const holdsKey = (lock: Locked, client: Client, hub: Hub): boolean =>
  !!client.session.deviceKey &&
  lock.wraps.has(client.session.deviceKey.keyId) &&
  lock.mayOpen(client.account, hub);

function ask(helper: Client, needs: readonly Need[]): void {
  const { keyId } = helper.session.deviceKey!;
  for (const type of new Set(needs.map(({ lock }) => lock.askType))) {
    const asked = needs.filter(({ lock }) => lock.askType === type);
    for (let at = 0; at < asked.length; at += ITEMS_PER_FRAME) {
      const items = asked.slice(at, at + ITEMS_PER_FRAME).map(({ lock, key }) => ({
        ...lock.name,
        forKeyId: key.keyId,
        forPub: key.pub,
        ownWrap: lock.wraps.get(keyId),
      }));
      helper.send({ type, items });
    }
  }
  for (const need of needs) need.asked.add(keyId);
}

/** Asks a device that has the key to wrap it for this one. Each call asks another device, the person's own first. */
export function requestWrap(lock: Locked, session: Session, hub: Hub): void {
  const key = session.deviceKey;
  if (!key) return;
  const needs = needsIn(hub.world);
  const known = needs.find((n) => n.lock === lock && n.key.keyId === key.keyId);
  const need = known ?? { lock, key, asked: new Set() };
  if (!known) needs.push(need);
  const helpers = [...hub.clients].filter((c) => c.session !== session && holdsKey(lock, c, hub));
  const fresh = helpers.filter((c) => !need.asked.has(c.session.deviceKey!.keyId));
  const from = fresh.length ? fresh : helpers;
  const helper = from.find((c) => c.account.id === session.accountId) ?? from[0];
  if (helper) ask(helper, [need]);
}

/** Asks a newly connected device for the keys that others still need and that nobody could be asked for. */
export function askForWraps(client: Client, hub: Hub): void {
  const needs = needsIn(hub.world).filter((need) => !need.asked.size && holdsKey(need.lock, client, hub));
  if (needs.length) ask(client, needs);
}

/** Accepts a wrapped key that was asked for, from a device that has the key itself. */
export function takeWrap(lock: Locked, from: Client, forKeyId: string, wrap: string, hub: Hub): void {
  const needs = needsIn(hub.world);
  const at = needs.findIndex((n) => n.lock === lock && n.key.keyId === forKeyId);
  const need = needs[at];
  if (!need || !holdsKey(lock, from, hub)) return;
  needs.splice(at, 1);
  const session = [...hub.world.sessions.values()].find((s) => s.deviceKey?.keyId === forKeyId);
  const reader = session && hub.world.accounts.get(session.accountId);
  if (!reader || !lock.mayOpen(reader, hub)) return;
  lock.wraps.set(forKeyId, wrap);
  for (const client of hub.clients) if (client.session === session) lock.tell(client, wrap);
}

/** A device could not open its wrap: it gets another. */
export function replaceWrap(lock: Locked, session: Session, hub: Hub): void {
  if (session.deviceKey && lock.wraps.delete(session.deviceKey.keyId)) requestWrap(lock, session, hub);
}
