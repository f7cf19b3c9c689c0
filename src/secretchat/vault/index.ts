// The only holder of this phone's secret-chat keys, as the rest of the app sees it. It returns public values,
// signatures, sealed frames and short verdicts, never a private key. Null means a refusal or a declined question unless
// stated otherwise. Each step is documented in the file of its concern.
import * as alerts from './alerts';
import { contactPast } from './contactPast';
import { pinFor } from './contactPins';
import * as contacts from './contacts';
import { VaultCore, type VaultSetup } from './core';
import * as devices from './devices';
import { forwardingWords, keepForwardingWord } from './forwardingWords';
import * as identity from './identity/identity';
import * as ownRoster from './identity/ownRoster';
import { keychainStep } from './keychainWalk';
import * as approver from './linking/approver';
import { endRun } from './linking/linkRun';
import * as newcomer from './linking/newcomer';
import * as messages from './messages';
import { publishRefused, upgradeV2 } from './publish';
import * as recovery from './recovery';
import * as reset from './reset';
import * as restorePublish from './restore/restorePublish';
import * as restoreRun from './restore/restoreRun';
import { restorePage } from './restore/restoreWalk';
import * as seeds from './restore/seeds';
import * as seals from './seals';
import { state } from './view';
import { wipe } from './wipe';

/** Steps that the vault runs one at a time, in the order of the calls. */
const inTurn = {
  // This device and its account.
  state,
  claim: identity.claim,
  createIdentity: identity.createIdentity,
  discardPending: identity.discardPending,
  applyOwnPage: ownRoster.applyOwnPage,
  ownHead: ownRoster.ownHead,
  unansweredAdded: ownRoster.unansweredAdded,
  ackAdded: ownRoster.ackAdded,

  // Contacts.
  contactHead: contacts.contactHead,
  applyContactPage: contacts.applyContactPage,
  contactPast,
  acceptChange: contacts.acceptChange,
  setVerified: contacts.setVerified,
  safetyQr: contacts.safetyQr,
  verifyByScan: contacts.verifyByScan,
  reverifyContact: contacts.reverifyContact,

  // Linking another device.
  approveBegin: approver.approveBegin,
  approveExpectSession: approver.approveExpectSession,
  approveHello: approver.approveHello,
  approveFinish: approver.approveFinish,
  approveRetry: approver.approveRetry,
  joinBegin: newcomer.joinBegin,
  joinOffer: newcomer.joinOffer,
  joinFromLink: newcomer.joinFromLink,
  joinFromPair: newcomer.joinFromPair,
  joinKey: newcomer.joinKey,

  // Changes of the account.
  removeDevice: devices.removeDevice,
  lostOrStolen: devices.lostOrStolen,
  heldLost: devices.heldLost,
  removeSelf: devices.removeSelf,
  removalsLeft: devices.removalsLeft,
  giveUpRemovals: devices.giveUpRemovals,
  heldNext: devices.heldNext,
  upgradeV2,
  publishRefused,
  resetIdentity: reset.resetIdentity,
  noteFreshStart: reset.noteFreshStart,
  vetoSig: reset.vetoSig,
  resetCheckSig: reset.resetCheckSig,
  wipe,

  // The recovery key.
  recoveryBegin: recovery.recoveryBegin,
  recoverySave: recovery.recoverySave,
  recoverySaved: recovery.recoverySaved,
  recoveryFate: recovery.recoveryFate,
  recoveryFateRead: recovery.recoveryFateRead,
  recoveryRemove: recovery.recoveryRemove,

  // Restoring.
  restoreBegin: restoreRun.restoreBegin,
  restoreBlob: restoreRun.restoreBlob,
  restorePage,
  restoreKeychainStep: restorePublish.restoreKeychainStep,
  restorePublish: restorePublish.restorePublish,
  restoreRefused: restorePublish.restoreRefused,
  restoreSeedContext: seeds.restoreSeedContext,
  seedContact: seeds.seedContact,
  seedEnd: seeds.seedEnd,

  // Hidden keys.
  openKeySeals: seals.openKeySeals,
  resealFor: seals.resealFor,
  answerKeysChanged: seals.answerKeysChanged,
  keychainStep,

  // Messages.
  signMessage: messages.signMessage,
  openMessageKey: messages.openMessageKey,
  messageContext: messages.messageContext,
  hkContext: messages.hkContext,
  openMessageHkKey: messages.openMessageHkKey,
  forwardingWords,
  keepForwardingWord,

  // Alerts.
  alerts: alerts.alertsOf,
  ackAlert: alerts.ackAlert,
  noteHeadAlert: alerts.noteHeadAlert,
  noteSplitView: alerts.noteSplitView,
  nudge: alerts.nudge,
  dismissNudge: alerts.dismissNudge,
};

/** Steps that run at once, or queue their parts themselves. */
const atOnce = {
  pin: pinFor,
  endRun,
  approveConsent: approver.approveConsent,
  recoveryEnd: recovery.recoveryEnd,
  restoreEnd: restoreRun.restoreEnd,
  noteSignUp: identity.noteSignUp,
  forgetSignUps: identity.forgetSignUps,
};

type WithoutCore<Step> = Step extends (core: VaultCore, ...args: infer Args) => infer Done
  ? (...args: Args) => Done
  : never;
type Turn<Step> = Step extends (core: VaultCore, ...args: infer Args) => infer Done
  ? (...args: Args) => Promise<Awaited<Done>>
  : never;

export type SecretVault = { readonly [Name in keyof typeof inTurn]: Turn<(typeof inTurn)[Name]> } & {
  readonly [Name in keyof typeof atOnce]: WithoutCore<(typeof atOnce)[Name]>;
};

type AnyStep = (core: VaultCore, ...args: unknown[]) => unknown;

export function createVault(setup: VaultSetup): SecretVault {
  const core = new VaultCore(setup);
  const steps = (all: object) => Object.entries(all) as [string, AnyStep][];
  return Object.fromEntries([
    ...steps(inTurn).map(([name, step]) => [
      name,
      (...args: unknown[]) => core.serial(() => step(core, ...args)),
    ]),
    ...steps(atOnce).map(([name, step]) => [name, (...args: unknown[]) => step(core, ...args)]),
  ]) as SecretVault;
}
