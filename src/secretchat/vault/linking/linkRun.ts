// The one run in which this device hands the account's identity to another one, or gets it. It lives in memory alone.
import { type Bytes, decodeB64, wipe } from '../../../e2e/bytes';
import type { NewcomerSide, ProvisionHello, ProvisionRun } from '../../../e2e/devices/provisionRun';
import { SecretError } from '../../../e2e/errors';
import type { SecretPlatform } from '../../../e2e/labels';
import { SECRET_PROVISION_DATA_MAX, SECRET_PROVISION_TTL_MS } from '../../../e2e/limits';
import type { VaultCore } from '../core';
import type { DeviceSecrets } from '../record';
import type { ApprovalWay } from '../types';

export interface AcceptedHello {
  readonly from: string;
  readonly hello: Omit<ProvisionHello, 'mac' | 'sig'>;
  readonly nSdId: string;
  readonly transcript: Uint8Array;
}

export interface ApproverVaultRun {
  readonly role: 'approver';
  readonly userId: string;
  readonly started: number;
  readonly run: ProvisionRun;
  /** The device that a scanned code named. */
  readonly toSdId?: string;
  readonly via: ApprovalWay;
  /** Number of bad hellos, by session. */
  readonly bad: Map<string, number>;
  badTotal: number;
  readonly v2: boolean;
  readonly pair?: { readonly ticket: string };
  /** The session that used the link or the ticket, as the server says. */
  expectFrom?: string;
  hello?: AcceptedHello;
  /** The person is being asked. */
  asking?: boolean;
  consented?: { readonly confKey: Uint8Array };
}

/** A newcomer's exchange with one approver. */
export interface JoinExchange {
  readonly run: NewcomerSide;
  readonly transcript: Uint8Array;
  /** The approver's fingerprint, when the person has to compare it. */
  readonly approver?: readonly string[];
  readonly at: number;
  readonly v2?: boolean;
}

/** The key in `subs` for the only exchange of a run that began with a link or a pair code. */
export const SOLE_EXCHANGE = '*';

export interface NewcomerVaultRun {
  readonly role: 'newcomer';
  readonly userId: string;
  readonly started: number;
  readonly secret: Uint8Array<ArrayBuffer>;
  readonly label: string;
  readonly platform: SecretPlatform;
  /** Exchanges by the approver's session. */
  readonly subs: Map<string, JoinExchange>;
  readonly link?: { readonly aSdId: string; readonly aPub: Uint8Array<ArrayBuffer> };
  readonly pair?: { readonly ticket: string };
  /** Fresh keys for a device that gives up its identity for another one. */
  readonly takeover?: DeviceSecrets;
}

export type VaultRun = ApproverVaultRun | NewcomerVaultRun;

/** The unchecked bytes of a frame from the other device. */
export const provisionBytes = (text: unknown): Bytes | null =>
  typeof text === 'string' && text !== '' && text.length <= SECRET_PROVISION_DATA_MAX
    ? decodeB64(text)
    : null;

export function endRun(core: VaultCore): void {
  const { run } = core;
  core.run = null;
  if (run?.role === 'approver') wipe(run.run.eph.sk, run.run.secret, run.consented?.confKey);
  else if (run) wipe(run.secret, ...[...run.subs.values()].map((sub) => sub.run.eph.sk));
}

function demandInTime(core: VaultCore, since: number): void {
  if (core.now() - since <= SECRET_PROVISION_TTL_MS) return;
  endRun(core);
  throw new SecretError('bad-provision', 'run timed out');
}

const isRole = <R extends VaultRun['role']>(
  run: VaultRun | null,
  role: R,
): run is Extract<VaultRun, { role: R }> => run?.role === role;

function runOf<R extends VaultRun['role']>({ run }: VaultCore, role: R): Extract<VaultRun, { role: R }> {
  if (!isRole(run, role)) throw new SecretError('bad-provision', 'no run');
  return run;
}

export function live<R extends VaultRun['role']>(core: VaultCore, role: R): Extract<VaultRun, { role: R }> {
  const run = runOf(core, role);
  demandInTime(core, run.started);
  return run;
}

/** The newcomer's run, with its exchange with that session, if there is one. */
export function liveSub(
  core: VaultCore,
  session: string,
): { readonly run: NewcomerVaultRun; readonly sub: JoinExchange | undefined } {
  const run = runOf(core, 'newcomer');
  const sub = run.subs.get(run.link ? SOLE_EXCHANGE : session);
  if (sub) demandInTime(core, sub.at);
  return { run, sub };
}
