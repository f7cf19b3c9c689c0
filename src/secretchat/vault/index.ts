// The one holder of this phone's secret-chat keys. Each member is a turn in the queue of the core; what it does stands
// in the file of its concern.
import type { SecretDeviceLink } from '../../e2e/devices/linkQr';
import type { SecretPlatform } from '../../e2e/labels';
import type { HeadAlert } from '../../e2e/message/headAudit';
import type { RosterPage } from '../../e2e/roster/rosterTypes';
import * as alerts from './alerts';
import { pinFor } from './contactPins';
import * as contacts from './contacts';
import { VaultCore, type VaultSetup } from './core';
import * as devices from './devices';
import * as identity from './identity/identity';
import * as ownRoster from './identity/ownRoster';
import * as approver from './linking/approver';
import { endRun } from './linking/linkRun';
import * as newcomer from './linking/newcomer';
import * as messages from './messages';
import * as publish from './publish';
import * as recovery from './recovery';
import * as reset from './reset';
import * as restorePublish from './restore/restorePublish';
import * as restoreRun from './restore/restoreRun';
import { restorePage } from './restore/restoreWalk';
import * as seeds from './restore/seeds';
import { ringStep } from './ringWalk';
import * as seals from './seals';
import type {
  ApprovalStart,
  MessageKeyRequest,
  RingStep,
  SecretAlertKind,
  SecretHost,
  SecretNudge,
} from './types';
import { stateOf } from './view';
import { wipe } from './wipe';

export class SecretVault implements SecretHost {
  readonly #core: VaultCore;

  constructor(setup: VaultSetup) {
    this.#core = new VaultCore(setup);
  }

  #turn<T>(work: (core: VaultCore) => T | Promise<T>): Promise<T> {
    return this.#core.serial(() => work(this.#core));
  }

  // This device and its account.

  state = (userId: string) => this.#turn(async (core) => stateOf(await core.load(userId)));

  claim = (userId: string, sessionId: string, nonce: string) =>
    this.#turn((core) => identity.claim(core, userId, { sessionId, nonce }));

  createIdentity = (
    userId: string,
    sessionId: string,
    nonce: string,
    label: string,
    platform: SecretPlatform,
    options: { readonly silent?: boolean } = {},
  ) =>
    this.#turn((core) =>
      identity.createIdentity(core, userId, { sessionId, nonce }, { label, platform, ...options }),
    );

  discardPending = (userId: string) => this.#turn((core) => identity.discardPending(core, userId));

  applyOwnPage = (userId: string, page: RosterPage) =>
    this.#turn((core) => ownRoster.applyOwnPage(core, userId, page));

  ownHead = (userId: string) => this.#turn((core) => ownRoster.ownHead(core, userId));

  unansweredAdded = (userId: string) => this.#turn((core) => ownRoster.unansweredAdded(core, userId));

  ackAdded = (userId: string, sdId: string) => this.#turn((core) => ownRoster.ackAdded(core, userId, sdId));

  /** The account was just signed up on this phone. */
  noteSignUp = (userId: string) => identity.noteSignUp(this.#core, userId);

  forgetSignUps = () => this.#core.signedUpHere.clear();

  // Contacts.

  pin = (userId: string, contactId: string) => pinFor(this.#core, userId, contactId);

  contactHead = (userId: string, contactId: string) =>
    this.#turn((core) => contacts.contactHead(core, userId, contactId));

  applyContactPage = (userId: string, contactId: string, page: RosterPage) =>
    this.#turn((core) => contacts.applyContactPage(core, userId, contactId, page));

  acceptChange = (userId: string, contactId: string) =>
    this.#turn((core) => contacts.acceptChange(core, userId, contactId));

  setVerified = (userId: string, contactId: string, verified: boolean) =>
    this.#turn((core) => contacts.setVerified(core, userId, contactId, verified));

  safetyQr = (userId: string, contactId: string) =>
    this.#turn((core) => contacts.safetyQr(core, userId, contactId));

  verifyByScan = (userId: string, contactId: string, scanned: string) =>
    this.#turn((core) => contacts.verifyByScan(core, userId, contactId, scanned));

  reverifyContact = (userId: string, contactId: string, page: RosterPage) =>
    this.#turn((core) => contacts.reverifyContact(core, userId, contactId, page));

  // Linking another device.

  endRun = () => endRun(this.#core);

  approveBegin = (userId: string, how: ApprovalStart) =>
    this.#turn((core) => approver.approveBegin(core, userId, how));

  approveExpectSession = (session: string) =>
    this.#turn((core) => approver.approveExpectSession(core, session));

  approveHello = (from: string, data: string) =>
    this.#turn((core) => approver.approveHello(core, from, data));

  approveConsent = () => approver.approveConsent(this.#core);

  approveFinish = (from: string, data: string) =>
    this.#turn((core) => approver.approveFinish(core, from, data));

  approveRetry = (userId: string) => this.#turn((core) => approver.approveRetry(core, userId));

  joinBegin = (userId: string, label: string, platform: SecretPlatform) =>
    this.#turn((core) => newcomer.joinBegin(core, userId, label, platform));

  joinOffer = (from: string, data: string) => this.#turn((core) => newcomer.joinOffer(core, from, data));

  joinFromLink = (userId: string, link: SecretDeviceLink, label: string, platform: SecretPlatform) =>
    this.#turn((core) => newcomer.joinFromLink(core, userId, link, label, platform));

  joinFromPair = (userId: string, text: string, label: string, platform: SecretPlatform) =>
    this.#turn((core) => newcomer.joinFromPair(core, userId, text, label, platform));

  joinKey = (from: string, data: string) => this.#turn((core) => newcomer.joinKey(core, from, data));

  // Changes of the account.

  removeDevice = (userId: string, sdId: string) =>
    this.#turn((core) => devices.removeDevice(core, userId, sdId));

  lostOrStolen = (userId: string, sessionId: string, nonce: string, sdIds: readonly string[]) =>
    this.#turn((core) => devices.lostOrStolen(core, userId, { sessionId, nonce }, sdIds));

  heldLost = (userId: string) => this.#turn((core) => devices.heldLost(core, userId));

  removeSelf = (userId: string) => this.#turn((core) => devices.removeSelf(core, userId));

  removalsLeft = (userId: string) => this.#turn((core) => devices.removalsLeft(core, userId));

  giveUpRemovals = (userId: string) => this.#turn((core) => devices.giveUpRemovals(core, userId));

  heldNext = (userId: string) => this.#turn((core) => devices.heldNext(core, userId));

  upgradeV2 = (userId: string) => this.#turn((core) => publish.upgradeV2(core, userId));

  publishRefused = (userId: string) => this.#turn((core) => publish.publishRefused(core, userId));

  resetIdentity = (
    userId: string,
    sessionId: string,
    nonce: string,
    label: string,
    platform: SecretPlatform,
  ) => this.#turn((core) => reset.resetIdentity(core, userId, { sessionId, nonce }, label, platform));

  vetoSig = (userId: string, resetId: string) => this.#turn((core) => reset.vetoSig(core, userId, resetId));

  resetCheckSig = (userId: string, at: number) => this.#turn((core) => reset.resetCheckSig(core, userId, at));

  wipe = (userId: string) => this.#turn((core) => wipe(core, userId));

  // The recovery key.

  recoveryBegin = (userId: string) => this.#turn((core) => recovery.recoveryBegin(core, userId));

  recoverySave = (userId: string) => this.#turn((core) => recovery.recoverySave(core, userId));

  recoverySaved = (userId: string) => this.#turn((core) => recovery.recoverySaved(core, userId));

  recoveryEnd = (userId: string) => recovery.recoveryEnd(this.#core, userId);

  recoveryFate = (userId: string) => this.#turn((core) => recovery.recoveryFate(core, userId));

  recoveryFateRead = (userId: string) => this.#turn((core) => recovery.recoveryFateRead(core, userId));

  recoveryRemove = (userId: string) => this.#turn((core) => recovery.recoveryRemove(core, userId));

  // Restoring.

  restoreBegin = (
    userId: string,
    input: { readonly code: string } | { readonly qr: string },
    label: string,
    platform: SecretPlatform,
  ) => this.#turn((core) => restoreRun.restoreBegin(core, userId, input, label, platform));

  restoreBlob = (userId: string, blob: unknown, updatedAt: unknown) =>
    this.#turn((core) => restoreRun.restoreBlob(core, userId, blob, updatedAt));

  restorePage = (userId: string, page: RosterPage) => this.#turn((core) => restorePage(core, userId, page));

  restoreRingStep = (userId: string, step: RingStep) =>
    this.#turn((core) => restorePublish.restoreRingStep(core, userId, step));

  restorePublish = (
    userId: string,
    sessionId: string,
    nonce: string,
    { oldClaims = [] }: { readonly oldClaims?: readonly string[] } = {},
  ) => this.#turn((core) => restorePublish.restorePublish(core, userId, { sessionId, nonce }, oldClaims));

  restoreRefused = (userId: string, reason: string) =>
    this.#turn((core) => restorePublish.restoreRefused(core, userId, reason));

  restoreEnd = (userId: string) => restoreRun.restoreEnd(this.#core, userId);

  restoreSeedContext = (userId: string) => this.#turn((core) => seeds.restoreSeedContext(core, userId));

  seedContact = (userId: string, contactId: string, message: seeds.OwnMessage) =>
    this.#turn((core) => seeds.seedContact(core, userId, contactId, message));

  seedEnd = (userId: string) => this.#turn((core) => seeds.seedEnd(core, userId));

  // Hidden keys.

  openKeySeals = (userId: string, incoming: unknown) =>
    this.#turn((core) => seals.openKeySeals(core, userId, incoming));

  resealFor = (userId: string, sdId: string) => this.#turn((core) => seals.resealFor(core, userId, sdId));

  answerKeysChanged = (userId: string, yes: boolean, aikPub?: string) =>
    this.#turn((core) => seals.answerKeysChanged(core, userId, yes, aikPub));

  ringStep = (userId: string, step: RingStep) => this.#turn((core) => ringStep(core, userId, step));

  // Messages.

  signMessage = (userId: string, header: string, ctHash: string) =>
    this.#turn((core) => messages.signMessage(core, userId, header, ctHash));

  openMessageKey = (userId: string, request: MessageKeyRequest) =>
    this.#turn((core) => messages.openMessageKey(core, userId, request));

  messageContext = (userId: string, contactId: string) =>
    this.#turn((core) => messages.messageContext(core, userId, contactId));

  hkContext = (userId: string) => this.#turn((core) => messages.hkContext(core, userId));

  openMessageHkKey = (userId: string, request: MessageKeyRequest & { readonly hkId: string }) =>
    this.#turn((core) => messages.openMessageHkKey(core, userId, request));

  // Alerts.

  b2Alerts = (userId: string) => this.#turn((core) => alerts.b2Alerts(core, userId));

  ackB2Alert = (userId: string, kind: SecretAlertKind, key: string) =>
    this.#turn((core) => alerts.ackB2Alert(core, userId, kind, key));

  noteHeadAlert = (userId: string, kind: HeadAlert, key: string) =>
    this.#turn((core) => alerts.noteHeadAlert(core, userId, kind, key));

  noteSplitView = (userId: string, contactId: string, message: alerts.SignedMessage) =>
    this.#turn((core) => alerts.noteSplitView(core, userId, contactId, message));

  nudge = (userId: string) => this.#turn((core) => alerts.nudge(core, userId));

  dismissNudge = (userId: string, kind: SecretNudge) =>
    this.#turn((core) => alerts.dismissNudge(core, userId, kind));
}
