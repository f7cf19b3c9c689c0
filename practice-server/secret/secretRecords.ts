import { randomBytes } from 'node:crypto';
import { SECRET_CHAIN_PAGE } from '../../src/e2e/limits';
import type {
  ChainLink,
  CurrentHead,
  OpenedRoster,
  RosterDevice,
  SignedRoster,
} from '../../src/e2e/roster/rosterTypes';
import { hkIdOf } from '../../src/e2e/roster/rosterV2';
import { PAGE_SIZE, type Thread } from '../chats/threads';
import type { Client } from '../hub';
import type { Account } from '../people/accounts';
import { part, type World } from '../world';

export interface ChainEntry {
  readonly signed: SignedRoster;
  readonly opened: OpenedRoster;
}

/** One identity of an account with all its rosters, the first of epoch 1. */
export interface Identity {
  readonly aikPub: string;
  readonly chain: ChainEntry[];
  /** The signature with which the previous identity vouches for this one. */
  readonly inbound?: ChainLink;
}

export interface StoredSeal {
  readonly seal: string;
  readonly aikPub: string;
  readonly epoch: number;
  readonly hkId: string;
}

export interface StoredBundle {
  readonly bundle: string;
  readonly madeBySdId: string;
  readonly fromPublish?: true;
}

export interface PendingReset {
  readonly resetId: string;
  readonly landsAt: number;
  readonly sessionId: string;
  readonly land: () => void;
}

/** What the server holds of an account's secret chats, none of which it can read. */
export const secretsOf = part((_: Account) => ({
  /** Oldest first. */
  identities: [] as Identity[],
  /** When each device last proved to be itself, and whether its app knows rosters of version 2. */
  claims: new Map<string, { readonly at: number; readonly v2: boolean; readonly sessionId: string }>(),
  seals: new Map<string, readonly StoredSeal[]>(),
  /** By the id of the hidden key that opens them. */
  bundles: new Map<string, readonly StoredBundle[]>(),
  /** By hidden key, the devices that have taken over the contents of its bundles. */
  acks: new Map<string, ReadonlySet<string>>(),
  recovery: null as { readonly blob: string; readonly updatedAt: number } | null,
  pendingReset: null as PendingReset | null,
}));

export type AccountSecrets = ReturnType<typeof secretsOf>;

/** The state of one connection: the nonce that it has to sign, and the device that it has proved to be. */
export const lineOf = part((_: Client) => ({
  nonce: randomBytes(32).toString('base64url'),
  sdId: '',
  v2: false,
  /** The id of a device that waits to be linked; empty for any other. */
  waitsAs: '',
}));

/** Most rosters and messages in one response. A test may make the pages shorter. */
export const pageSizesIn = part((_: World) => ({ rosters: SECRET_CHAIN_PAGE, messages: PAGE_SIZE }));

export const secretThreadsIn = part((_: World) => new Map<string, Thread>());

export const currentOf = ({ identities }: AccountSecrets): Identity | undefined => identities.at(-1);
export const headOf = (identity: Identity): OpenedRoster => identity.chain.at(-1)!.opened;

export const devicesOf = (secrets: AccountSecrets): readonly RosterDevice[] => {
  const identity = currentOf(secrets);
  return identity ? headOf(identity).roster.devices : [];
};

export const isListed = (secrets: AccountSecrets, sdId: string): boolean =>
  devicesOf(secrets).some((device) => device.sdId === sdId);

export function namedHead(identity: Identity): CurrentHead {
  const { roster, hash } = headOf(identity);
  return { aikPub: identity.aikPub, epoch: roster.epoch, hash };
}

export function headHkId(secrets: AccountSecrets): string | null {
  const identity = currentOf(secrets);
  const head = identity && headOf(identity);
  return head?.version === 2 && head.roster.hk ? hkIdOf(head.roster.hk.hkPub) : null;
}

/** Every hidden key that any roster of the account ever listed. */
export const everListedHks = ({ identities }: AccountSecrets): ReadonlySet<string> =>
  new Set(
    identities.flatMap(({ chain }) =>
      chain.flatMap(({ opened }) =>
        opened.version === 2 && opened.roster.hk ? [hkIdOf(opened.roster.hk.hkPub)] : [],
      ),
    ),
  );

/** Devices that a chain once listed and no longer does. */
export function removedFrom({ chain }: Identity): ReadonlySet<string> {
  const listed = new Set(chain.at(-1)!.opened.roster.devices.map(({ sdId }) => sdId));
  const ever = chain.flatMap(({ opened }) => opened.roster.devices.map(({ sdId }) => sdId));
  return new Set(ever.filter((sdId) => !listed.has(sdId)));
}
