// The account moved to another identity, and the one held here did not vouch for it. This device keeps the old one
// aside: the server may have shown a false identity, or been set back to an older state, and then the old one returns
// with all its keys.
import { acceptPinChange } from '../../../e2e/roster/pin';
import type { PageResult, RosterEvent, RosterPage } from '../../../e2e/roster/rosterTypes';
import { given } from '../../../vocabulary/given';
import {
  aikPub,
  bareKeys,
  burn,
  listsIn,
  onlySecrets,
  type RetiredKeys,
  restorable,
  retire,
  retirePending,
  type SecretVaultRecord,
  sdIdOf,
} from '../record';
import { idsOf, isLinkedFrom, isSettled, lists, saidRemoved, walkOwn } from './ownChain';

/** The result of a page that needs no further steps: nothing but these changes is stored. */
export interface EarlyStep {
  readonly changes: Partial<SecretVaultRecord>;
  readonly events?: readonly RosterEvent[];
  /** Another page is needed; request it from the head that counts after these changes. */
  readonly needMore?: boolean;
}

interface Aside {
  readonly record: SecretVaultRecord;
  readonly page: RosterPage;
  readonly now: number;
  readonly aside: RetiredKeys;
  readonly others: readonly RetiredKeys[];
}

export function stepAside(record: SecretVaultRecord, page: RosterPage, now: number): EarlyStep | null {
  const index = restorable(record);
  const aside = record.retired?.[index];
  if (!aside || !page.current) return null;
  const found = { record, page, now, aside, others: record.retired!.toSpliced(index, 1) };
  return page.current.aikPub === aikPub(aside.aikSk) ? returned(found) : movedOn(found);
}

const walkAside = ({ record, now, aside }: Aside, page: RosterPage): PageResult =>
  walkOwn(record.userId, now, aside.pin, page, aside.pin ? undefined : aside.ownCarried);

const withAside = ({ record, aside }: Aside, changes: Partial<RetiredKeys>): Partial<SecretVaultRecord> => ({
  retired: record.retired!.map((entry) => (entry === aside ? { ...entry, ...changes } : entry)),
});

/** The server shows another identity than the one put aside. */
function movedOn(found: Aside): EarlyStep | null {
  const { page, aside, others } = found;
  const from = aikPub(aside.aikSk)!;
  const asked = others.find(
    ({ pending, link, aikSk }) => pending && link && aikPub(aikSk) === page.current!.aikPub,
  );
  const link = page.link ?? (asked?.link && { fromAikPub: from, sig: asked.link });
  if (link && link.fromAikPub === from) {
    const walked = walkAside(found, { ...page, link });
    if (isLinkedFrom(walked.pin, from)) return followed(found, walked);
  }
  return aside.ask === false ? null : { changes: withAside(found, { ask: false }), needMore: true };
}

/** The identity put aside vouched for the new one, so nothing is left to return to. */
function followed({ record, now, aside, others }: Aside, walked: PageResult): EarlyStep {
  const pin = walked.pin!;
  const { events } = walked;
  const asked = isSettled(walked)
    ? others.find((entry) => entry.pending && aikPub(entry.aikSk) === pin.aikPub && listsIn(pin, entry))
    : undefined;
  const retired = [...others.filter((entry) => entry !== asked), bareKeys(aside)];
  if (!asked) return { changes: { ownPin: pin, retired }, events };
  const sdId = sdIdOf(asked);
  const left = retire({ ...record, retired }, onlySecrets(record), now);
  return {
    changes: {
      retired: left.retired,
      burnedSdIds: burn(left, idsOf(aside.pin)).filter((id) => id !== sdId),
      aikSk: asked.aikSk,
      ...onlySecrets(asked),
      ownPin: acceptPinChange(pin),
      aikReceivedAt: undefined,
    },
    events,
  };
}

/** The server shows the identity put aside as the current one again. */
function returned(found: Aside): EarlyStep | null {
  const { record, page, now, aside, others } = found;
  const { pin, events, needMore } = walkAside(found, page);
  // This page was requested from another identity's head, so it may lack how this one went on: request it again.
  const askAgain =
    aside.ask === false && page.more ? { changes: withAside(found, { ask: true }), needMore: true } : null;
  if (!pin || pin.tampered) return askAgain;
  const sdId = sdIdOf(aside);
  const listedAtStart = aside.listedAtStart || listsIn(aside.pin, aside);
  const isGone = !needMore && listedAtStart && !lists(pin, sdId);
  if (saidRemoved(pin, sdId) || isGone) return { changes: { retired: [...others, bareKeys(aside)] }, events };
  if (needMore) return { changes: withAside(found, { pin, ask: true, listedAtStart }), events, needMore };
  if (askAgain || !listsIn(pin, aside)) return askAgain;
  const back = retirePending({ ...record, retired: others }, now);
  const { seeds, hk, anchor, pendingHks, joinHk } = aside;
  return {
    changes: {
      ...back,
      ...onlySecrets(aside),
      aikSk: aside.aikSk,
      ownPin: pin,
      burnedSdIds: back.burnedSdIds?.filter((id) => id !== sdId),
      ...given({ seeds, hk, anchor, pendingHks, joinHk }),
    },
    events,
  };
}
