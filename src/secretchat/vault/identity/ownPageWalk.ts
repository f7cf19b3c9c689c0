// Takes one page of the account's own chain of rosters into the record. Here this device learns that it speaks for the
// account, or no longer does: it takes over an identity that it asked for or was given, waits for a key that another
// device made, puts its identity aside when a foreign one appears, and starts anew with fresh keys when it was removed.
import { orNull } from '../../../e2e/errors';
import { SECRET_RESTORE_SEED_MS } from '../../../e2e/limits';
import {
  acceptPinChange,
  addHeld,
  heldRosterOf,
  isIdentity,
  remember,
  rostersKnown,
} from '../../../e2e/roster/pin';
import type {
  CarriedPin,
  HeldRoster,
  PageResult,
  RosterEvent,
  RosterPage,
  RosterPin,
} from '../../../e2e/roster/rosterTypes';
import { openAnyRoster, ROSTER_V2_VERSION } from '../../../e2e/roster/rosterV2';
import { addAlert, isRecoveryDropped, loneWithoutKey, withoutAlerts } from '../alerts';
import type { VaultCore } from '../core';
import { settlePendingHks } from '../pendingHks';
import {
  aikPub,
  awaitingListed,
  barePending,
  burn,
  certified,
  type DeviceSecrets,
  disownedAfter,
  dropRetiredAiks,
  freshDeviceSecrets,
  holdsAik,
  type IdentityKeeping,
  isStrange,
  listsIn,
  onlySecrets,
  type RetiredKeys,
  requestLists,
  restorable,
  retire,
  retirePending,
  type SecretVaultRecord,
  sdIdOf,
  strangeAiks,
  stripBurned,
  withoutPending,
} from '../record';
import type { OwnPageResult } from '../types';
import { stateOf } from '../view';
import { type EarlyStep, stepAside } from './identityAside';
import { idsOf, isLinkedFrom, isSettled, lists, saidRemoved, walkOwn } from './ownChain';

/** How long this device keeps an identity that it got from another one while the roster doesn't list it. */
export const UNLISTED_KEY_GRACE_MS = 10 * 60_000;

type OwnStep = Omit<OwnPageResult, 'wasCertified'>;

const NO_HIDDEN_KEYS = { hk: undefined, anchor: undefined, pendingHks: undefined, joinHk: undefined };
const NO_KEEPING = { ...NO_HIDDEN_KEYS, seeds: undefined, ownCarried: undefined };

const keepingOf = ({
  seeds,
  ownCarried,
  hk,
  anchor,
  pendingHks,
  joinHk,
}: IdentityKeeping): IdentityKeeping => ({
  seeds,
  ownCarried,
  hk,
  anchor,
  pendingHks,
  joinHk,
});

/** Devices that the first roster of a page took over from an earlier identity. */
function carriedBy({ entries, userId }: RosterPage): string[] {
  const start = entries[0] && orNull(() => openAnyRoster(entries[0]!, userId));
  const isLinked =
    start?.version === ROSTER_V2_VERSION && start.roster.linkedStart && start.roster.epoch === 1;
  return isLinked ? start.roster.devices.map((device) => device.sdId) : [];
}

export class OwnPageWalk {
  readonly #now: number;
  /** The record as it was before the page. */
  readonly #before: SecretVaultRecord;
  #record: SecretVaultRecord;
  /** The pin from which the page is walked. */
  #start: RosterPin | undefined;
  #walked!: PageResult;
  /** This device took over the identity of the page's chain. */
  #took = false;
  #decertified = false;
  #listing: PageResult | undefined;

  constructor(
    private readonly core: VaultCore,
    record: SecretVaultRecord,
    private readonly page: RosterPage,
  ) {
    this.#now = core.now();
    this.#before = record;
    this.#record = record;
  }

  async run(): Promise<OwnStep> {
    const early = stepAside(this.#before, this.page, this.#now) ?? this.#backToHeld();
    if (early) {
      const { changes, events = [], needMore = false } = early;
      this.#record = { ...this.#record, ...changes };
      return this.#end({ events, needMore });
    }
    this.#start = this.#startPin();
    this.#took = this.#takeAsked() || this.#takeRetired((entry) => this.#pageLists(entry));
    if (this.#took) this.#start = undefined;
    this.#walked = this.#walk(this.#start, this.page, this.#took ? undefined : this.#record.ownCarried);
    if (this.#took) this.#keepOldRosters();
    else
      this.#took =
        this.#takeLanded() || this.#takeLinked() || this.#takeRetired((entry) => this.#lists(entry));
    if (this.#pin?.aikPub === this.#mine) this.#acceptChange();
    if (this.#took) this.#rememberOld();
    if (this.#mine && this.#pin) this.#checkListing();
    if (this.#before.awaitingKey && !this.#record.aikSk && isSettled(this.#walked)) this.#checkAwaited();
    const events = this.#pin ? this.#storePin(this.#pin) : this.#walked.events;
    this.#record = settlePendingHks(this.#record);
    this.#note();
    const { needMore, ask } = this.#walked;
    return this.#end({ events, needMore, ...(needMore && ask && { ask }) });
  }

  // Values that the steps read.

  get #pin(): RosterPin | null {
    return this.#walked.pin;
  }

  set #pin(pin: RosterPin) {
    this.#walked = { ...this.#walked, pin };
  }

  /** The identity that this device holds. */
  get #mine(): string | null {
    return aikPub(this.#record.aikSk);
  }

  get #current(): string | undefined {
    return this.page.current?.aikPub;
  }

  #walk(pin: RosterPin | null | undefined, page: RosterPage, carried?: CarriedPin): PageResult {
    return walkOwn(this.#before.userId, this.#now, pin, page, carried);
  }

  /** The pin of the identity that this device holds. */
  #pinOfMine(): RosterPin | undefined {
    const mine = this.#mine;
    return [this.#start, this.#record.heldOwnPin].find((pin) => !!mine && pin?.aikPub === mine);
  }

  async #end(step: Omit<OwnStep, 'decertified' | 'state'>): Promise<OwnStep> {
    await this.core.save(this.#record);
    return { ...step, decertified: this.#decertified, state: stateOf(this.#record) };
  }

  /** Returns to the held identity's chain once that is current again, after the walk had followed another one. */
  #backToHeld(): EarlyStep | null {
    const { ownPin, heldOwnPin, ownCarried } = this.#record;
    const mine = this.#mine;
    if (!mine || this.#current !== mine || !ownPin || ownPin.aikPub === mine) return null;
    if (!heldOwnPin && ownCarried?.aikPub !== mine) return null;
    return { changes: { ownPin: heldOwnPin, heldOwnPin: undefined }, needMore: true };
  }

  // Taking an identity.

  #startPin(): RosterPin | undefined {
    const { awaitingKey, aikSk, ownPin } = this.#record;
    const isBack =
      !!awaitingKey &&
      !aikSk &&
      this.#current === awaitingKey.aikPub &&
      ownPin?.aikPub !== awaitingKey.aikPub &&
      !isLinkedFrom(ownPin, awaitingKey.aikPub);
    return isBack ? awaitingKey.pin : ownPin;
  }

  /** Whether the page by itself, from its first roster, leads to a head that lists these keys. */
  #pageLists(secrets: RetiredKeys | SecretVaultRecord): boolean {
    this.#listing ??= this.#walk(null, this.page);
    return isSettled(this.#listing) && listsIn(this.#listing.pin, secrets);
  }

  /** Whether the walked chain leads to a head that lists these keys. */
  #lists(secrets: RetiredKeys): boolean {
    const pin = this.#pin;
    const isWhole = isSettled(this.#walked) && !pin?.partial && !pin?.floor;
    return isWhole && pin?.aikPub === this.#current && listsIn(pin, secrets);
  }

  /** False while this device has put its identity aside: it must not take another one then. */
  get #mayTake(): boolean {
    return !!this.#before.aikSk || restorable(this.#before) < 0;
  }

  #adopt(changes: Partial<SecretVaultRecord>, keep: readonly string[]): void {
    const old = idsOf(this.#pinOfMine()).filter((id) => !keep.includes(id));
    const burnedSdIds = old.length > 0 ? burn(this.#record, old) : this.#record.burnedSdIds;
    this.#record = { ...this.#record, burnedSdIds, awaitingKey: undefined, ...changes };
  }

  #takeAsked(): boolean {
    const { pendingAikSk } = this.#record;
    if (!this.#mayTake || !pendingAikSk || aikPub(pendingAikSk) !== this.#current) return false;
    if (!this.#pageLists(this.#record)) return false;
    this.#adopt({ aikSk: pendingAikSk }, [sdIdOf(this.#record), ...carriedBy(this.page)]);
    this.#record = withoutPending(this.#record);
    return true;
  }

  /** The keys of an identity that this device had requested and given up, if it lists them after all. */
  #givenUp(identity: string, isListed: (entry: RetiredKeys) => boolean): RetiredKeys | undefined {
    const { retired = [], burnedSdIds = [] } = this.#record;
    return retired.find(
      (old) =>
        old.pending && aikPub(old.aikSk) === identity && !burnedSdIds.includes(sdIdOf(old)) && isListed(old),
    );
  }

  /** Takes an identity that this device had given up, and that has landed after all. */
  #takeRetired(isListed: (entry: RetiredKeys) => boolean): boolean {
    if (!this.#current || this.#record.aikSk || !this.#mayTake) return false;
    const entry = this.#givenUp(this.#current, isListed);
    if (!entry) return false;
    this.#takeEntry(entry);
    this.#record = { ...this.#record, aikReceivedAt: undefined, awaitingKey: undefined };
    return true;
  }

  #takeEntry(entry: RetiredKeys): void {
    const rest = { ...this.#record, retired: this.#record.retired?.filter((old) => old !== entry) };
    const isSame = entry.xSk === rest.xSk && entry.edSk === rest.edSk;
    const record = isSame ? rest : retire(rest, onlySecrets(rest), this.#now);
    this.#record = { ...record, ...onlySecrets(entry), aikSk: entry.aikSk };
  }

  #takeLanded(): boolean {
    const { pendingAikSk } = this.#record;
    const pin = this.#pin;
    if (!this.#mayTake || !pendingAikSk || !pin || !isSettled(this.#walked)) return false;
    if (pin.aikPub !== aikPub(pendingAikSk) || !listsIn(pin, this.#record)) return false;
    this.#adopt({ aikSk: pendingAikSk, pendingLost: undefined, heldOwnPin: undefined }, [
      sdIdOf(this.#record),
      ...idsOf(pin),
    ]);
    this.#record = withoutPending(this.#record);
    return true;
  }

  /** Takes an identity that this device had given up, and for which the held one vouched. */
  #takeLinked(): boolean {
    const pin = this.#pin;
    const mine = this.#mine;
    if (!mine || !pin || !isSettled(this.#walked) || pin.aikPub === mine || !isLinkedFrom(pin, mine)) {
      return false;
    }
    const entry = this.#givenUp(pin.aikPub, (old) => listsIn(pin, old));
    if (!entry) return false;
    this.#adopt({ heldOwnPin: undefined }, [sdIdOf(entry), ...idsOf(pin)]);
    this.#takeEntry(entry);
    return true;
  }

  #acceptChange(): void {
    if (this.#pin) this.#pin = acceptPinChange(this.#pin);
  }

  /**
   * Keeps the last rosters of the old identity and of those before it, which only the old pin knows. A linked start
   * continues their devices and hidden keys. After a fresh start, they tell which old messages are the account's own.
   */
  #keepOldRosters(): void {
    const before = this.#before;
    const old = before.ownPin;
    const pin = this.#pin;
    if (!old || !pin || !isSettled(this.#walked) || old.aikPub === pin.aikPub) return;
    const isLinked = pin.v2?.start === 1 || pin.v2?.start === 3;
    const held = addHeld(old.heldRosters, [heldRosterOf(old, new Set(idsOf(pin)), isLinked)]);
    if (isLinked) {
      const first = orNull(() => openAnyRoster(this.page.entries[0]!, old.userId));
      const isContinued = !old.partial && !old.tampered && first?.roster.prevHash === old.rosterHash;
      if (isContinued) this.#pin = { ...pin, heldRosters: held, pastLearned: old.pastLearned };
    } else if (holdsAik(before) || awaitingListed(before)) {
      this.#pin = { ...pin, heldRosters: this.#trusted(held, before) };
    }
  }

  /**
   * Whoever else made keys for the account must not pass for the person after a fresh start. Under such keys, only what
   * this device wrote is surely theirs.
   */
  #trusted(held: readonly HeldRoster[], secrets: DeviceSecrets): readonly HeldRoster[] {
    const [strange, mine] = [strangeAiks(this.#before), sdIdOf(secrets)];
    return held.map((roster) =>
      strange.has(roster.aikPub)
        ? { ...roster, truncated: true, devices: roster.devices.filter(({ sdId }) => sdId === mine) }
        : roster,
    );
  }

  /**
   * This device had put an identity aside, and is listed under another one now. What was written before stays the
   * account's own.
   */
  #rememberAside(): void {
    for (const aside of this.#record.retired ?? []) {
      const { pin: old } = aside;
      if (!old) continue;
      const pin = this.#pin!;
      // After a server was set back, the old pin may know this identity, too. Among the earlier ones, it would seem to
      // come before them, and their hidden keys would not be taken.
      const earlier = rostersKnown(old).filter(({ aikPub }) => aikPub !== pin.aikPub);
      const held = addHeld(this.#trusted(earlier, aside), pin.heldRosters ?? []);
      this.#pin = { ...pin, heldRosters: held };
      this.#rememberOld(old);
    }
  }

  #rememberOld(old = this.#before.ownPin): void {
    const pin = this.#pin;
    if (!old || !pin || old.aikPub === pin.aikPub) return;
    const left = [...old.heldAiks, { aikPub: old.aikPub, epoch: old.epoch, rosterHash: old.rosterHash }];
    const heldAiks = left
      .filter((held) => held.aikPub !== pin.aikPub && isIdentity(held.aikPub))
      .reduce((known, held) => remember(known, held), pin.heldAiks);
    this.#pin = { ...pin, heldAiks };
  }

  // Whether this device still belongs.

  #checkListing(): void {
    const pin = this.#pin!;
    const mine = this.#mine!;
    const record = this.#record;
    const { needMore } = this.#walked;
    const isDone = isSettled(this.#walked);
    const isOurs = pin.aikPub === mine;
    const sdId = sdIdOf(record);
    const isListed = isDone && lists(pin, sdId);
    const wasReceived = record.aikReceivedAt !== undefined;
    const isExpired = wasReceived && this.#now - record.aikReceivedAt! > UNLISTED_KEY_GRACE_MS;
    const isWalking = needMore && !pin.tampered && isOurs;
    const wasListed = this.#start?.aikPub === mine && listsIn(this.#start, record);
    const isRemoved =
      (isWalking && saidRemoved(pin, sdId)) ||
      (isDone && isOurs && (saidRemoved(pin, sdId) || (!isListed && !wasReceived && wasListed)));
    const isReplaced = isDone && !isOurs;
    const wasKept =
      isReplaced &&
      !this.#took &&
      isLinkedFrom(pin, mine) &&
      pin.v2?.start === 1 &&
      !wasReceived &&
      listsIn(pin, record);
    if (wasKept) {
      const hadNo = record.keysChangedNo?.includes(mine) ?? false;
      this.#record = { ...record, aikSk: undefined, walkFromCertified: undefined };
      this.#awaitKey(hadNo);
    } else if (isReplaced || isRemoved || (isExpired && !isWalking && !(isOurs && isListed))) {
      this.#loseIdentity(sdId, {
        isRemoved,
        isExpired,
        isClean: isRemoved || (!isOurs && isLinkedFrom(pin, mine)),
      });
    } else if (isListed) {
      this.#rememberAside();
      // What waits to be sent was written under other keys, so the person has to say whether they made these.
      const isAsked = wasReceived && isStrange(record, mine) && !record.keysChangedNo?.includes(mine);
      this.#record = dropRetiredAiks({
        ...record,
        aikReceivedAt: undefined,
        ...(isAsked && { b2Alerts: addAlert(record.b2Alerts, 'keys-changed', mine, this.#now) }),
      });
    }
  }

  #awaitKey(hadNo: boolean): void {
    this.#acceptChange();
    const pin = this.#pin!;
    const record = this.#record;
    this.#record = {
      ...record,
      awaitingKey: { aikPub: pin.aikPub, at: this.#now, pin, ...(hadNo && { no: true }) },
      ...(hadNo && { keysChangedNo: disownedAfter(record, [pin.aikPub]) }),
      b2Alerts: addAlert(record.b2Alerts, 'keys-changed', pin.aikPub, this.#now),
    };
  }

  #loseIdentity(
    sdId: string,
    { isRemoved, isExpired, isClean }: Readonly<Record<'isRemoved' | 'isExpired' | 'isClean', boolean>>,
  ): void {
    const isOver = isClean || isExpired;
    const aside = isOver
      ? {}
      : { aikSk: this.#record.aikSk, pin: this.#pinOfMine(), ...keepingOf(this.#record) };
    let record = retire(this.#record, { ...onlySecrets(this.#record), ...aside }, this.#now);
    // A fresh start that this device requested before it was to be let in lists it under the keys that it had.
    const mayReturn =
      isExpired &&
      !isRemoved &&
      record.retired!.some((old) => old.pending && old.aikSk && sdIdOf(old) === sdId);
    record = {
      ...record,
      ...NO_KEEPING,
      aikSk: undefined,
      aikReceivedAt: undefined,
      burnedSdIds: mayReturn ? record.burnedSdIds : burn(record, [sdId]),
    };
    if (isClean) record = stripBurned(record);
    if (isRemoved) record = barePending(record);
    else if (record.pendingRequest?.link && requestLists(record, sdId)) {
      record = retirePending(record, this.#now);
    }
    this.#record = { ...record, ...freshDeviceSecrets() };
    this.#decertified = true;
  }

  #checkAwaited(): void {
    const awaited = this.#before.awaitingKey!;
    const pin = this.#pin!;
    const isListed = listsIn(pin, this.#record);
    const movedOn = pin.aikPub !== awaited.aikPub && isLinkedFrom(pin, awaited.aikPub) && pin.v2?.start === 1;
    if (movedOn && isListed) {
      this.#awaitKey(!!awaited.no || !!this.#record.keysChangedNo?.includes(awaited.aikPub));
    } else if (!isListed && (movedOn || pin.aikPub === awaited.aikPub)) {
      const record = retire(this.#record, onlySecrets(this.#record), this.#now);
      this.#record = {
        ...record,
        ...NO_HIDDEN_KEYS,
        awaitingKey: undefined,
        burnedSdIds: burn(record, [sdIdOf(record)]),
        ...freshDeviceSecrets(),
      };
      this.#decertified = true;
    }
  }

  // What is kept.

  /** Stores the walked pin, or the one to fall back on; returns the events to report. */
  #storePin(pin: RosterPin): readonly RosterEvent[] {
    const mine = this.#mine;
    const { events, needMore } = this.#walked;
    const isForeign = !!mine && pin.aikPub !== mine;
    const own = this.#start?.aikPub === mine ? this.#start : undefined;
    if (isForeign && needMore) {
      this.#record = { ...this.#record, heldOwnPin: own ?? this.#record.heldOwnPin, ownPin: pin };
      return events;
    }
    const wasReceived = this.#record.aikReceivedAt !== undefined;
    if (mine && pin.tampered && (isForeign || wasReceived)) {
      const held = this.#record.heldOwnPin?.aikPub === mine ? this.#record.heldOwnPin : undefined;
      const sound = [held, own].find((known) => known && !known.tampered);
      const ownPin = wasReceived ? sound : (held ?? own);
      this.#record = { ...this.#record, ownPin, heldOwnPin: undefined };
      return [];
    }
    this.#record = {
      ...this.#record,
      ownPin: pin,
      heldOwnPin: undefined,
      ...(!pin.floor && { ownCarried: undefined }),
    };
    return events;
  }

  #note(): void {
    const before = this.#before;
    let record = this.#record;
    // An account is set up only once: if another device was faster, this one must not wait for its own request.
    const isVain = record.pendingKind === 'create' && aikPub(record.pendingAikSk) !== this.#current;
    if (this.#current && isVain) record = retirePending(record, this.#now);
    // While the walk follows another identity's chain, which may be a false one, the account's own pin is held aside.
    const old = before.heldOwnPin ?? before.ownPin;
    const pin = record.ownPin;
    if (old?.v2?.recovery && pin && pin.aikPub !== old.aikPub && !pin.v2?.recovery) {
      const b2Alerts = addAlert(record.b2Alerts, 'recovery-dropped', old.rosterHash, this.#now);
      record = { ...record, b2Alerts };
    }
    if (certified(record)) {
      const { ownPin } = record;
      const recovery = ownPin.v2?.recovery;
      const toRemove = record.toRemove?.filter(({ sdId }) => lists(ownPin, sdId));
      record = {
        ...record,
        certifiedAt: record.certifiedAt ?? this.#now,
        freshStart: record.freshStart?.aikPub === ownPin.aikPub ? undefined : record.freshStart,
        toRemove: toRemove?.length ? toRemove : undefined,
        nudgeDismissed: record.nudgeDismissed && loneWithoutKey(ownPin) ? true : undefined,
        b2Alerts: recovery ? withoutAlerts(record.b2Alerts, isRecoveryDropped) : record.b2Alerts,
      };
    } else record = { ...record, certifiedAt: undefined };
    const { restoreSeed, awaitingKey, ownPin } = record;
    const restored = before.pendingKind === 'restore' && !record.pendingKind && !!record.aikSk;
    if (restored && restoreSeed && restoreSeed.until === undefined) {
      record = { ...record, restoreSeed: { ...restoreSeed, until: this.#now + SECRET_RESTORE_SEED_MS } };
    }
    if (awaitingKey && ownPin?.aikPub === awaitingKey.aikPub && !ownPin.partial) {
      record = { ...record, awaitingKey: { ...awaitingKey, pin: ownPin } };
    }
    this.#record = record;
  }
}
