// Remembers in which groups the person has chosen to stay with people they blocked. One record for the phone, whoever
// is signed in.

import { type SecureStore, secureStore } from '../../platform/storage/secureStore';
import { jsonObject } from '../../vocabulary/jsonObject';

export const BLOCKED_GROUP_NOTICE = {
  title: "You've blocked someone in this group",
  body: 'Their messages are hidden for you. You can leave, or stay and show a message when you want to.',
  leave: 'Leave group',
  stay: 'Stay',
} as const;

/** Ids of the acknowledged blocked people, by group id. */
export type BlockNoticeAcks = ReadonlyMap<string, readonly string[]>;

export const BLOCK_NOTICE_KEY = 'rozerivu.blockNoticeAcks.v1';

export function unacknowledgedBlocked(
  memberIds: readonly string[],
  blockedIds: ReadonlySet<string>,
  acknowledged: readonly string[] = [],
): string[] {
  return memberIds.filter((id) => blockedIds.has(id) && !acknowledged.includes(id));
}

const withAcks = (acks: BlockNoticeAcks, groupId: string, userIds: readonly string[]): BlockNoticeAcks =>
  new Map(acks).set(groupId, [...new Set([...(acks.get(groupId) ?? []), ...userIds])]);

function parseAcks(text: string | null): BlockNoticeAcks {
  const record = jsonObject(text);
  if (!record || Array.isArray(record)) return new Map();
  return new Map(
    Object.entries(record)
      .filter((entry): entry is [string, unknown[]] => Array.isArray(entry[1]))
      .map(([groupId, ids]) => [groupId, ids.filter((id): id is string => typeof id === 'string')]),
  );
}

export function createBlockNoticeAcks(store: SecureStore) {
  let acks: BlockNoticeAcks = new Map();
  let loading: Promise<BlockNoticeAcks> | null = null;

  async function read(): Promise<BlockNoticeAcks> {
    try {
      const stored = parseAcks(await store.get(BLOCK_NOTICE_KEY));
      // Acknowledgements made while the record was being read come after the stored ones.
      acks = [...acks].reduce((merged, [groupId, ids]) => withAcks(merged, groupId, ids), stored);
    } catch {
      // If the store can't be read, only acknowledgements made since the start of the app count.
    }
    return acks;
  }

  const load = () => {
    loading ??= read();
    return loading;
  };

  async function save(): Promise<void> {
    await load();
    await store.set(BLOCK_NOTICE_KEY, JSON.stringify(Object.fromEntries(acks))).catch(() => {});
  }

  return {
    /** Reads the stored record; later calls return the same promise. */
    load,
    current: () => acks,
    /** Returns the new record at once; storing it follows. */
    ack(groupId: string, userIds: readonly string[]): BlockNoticeAcks {
      acks = withAcks(acks, groupId, userIds);
      void save();
      return acks;
    },
  };
}

export const {
  load: loadBlockNoticeAcks,
  current: blockNoticeAcks,
  ack: ackBlockNotice,
} = createBlockNoticeAcks(secureStore);
