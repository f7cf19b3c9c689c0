// Anybody with the password can request a new identity for an account. It takes effect only after days, in which a
// device that holds the present identity can veto it. The veto goes over http, so that it works without signing in.
import { SECRET_RESET_DELAY_MS, SECRET_RESET_HOLD_MAX_MS } from '../../e2e/limits';
import { type Clock, pause, systemClock } from '../../platform/clock';
import { createMutex } from '../../platform/locks';
import { DAY_MS } from '../../vocabulary/dates/calendar';
import { isObject } from '../../vocabulary/jsonObject';
import type { SecretVault } from '../vault';

/** A POST on the server's http side; status 0 when no answer came. */
export type SecretHttpPost = (
  path: string,
  body: object,
) => Promise<{ readonly status: number; readonly body: unknown }>;

const AGAIN_MS = 5000;
const BUSY_AGAIN_MS = 30_000;
const BUSY_HELD_MS = 30 * DAY_MS;

interface SignedVeto {
  readonly userId: string;
  readonly resetId: string;
  readonly sig: string;
}

interface ResetContext {
  readonly vault: Pick<SecretVault, 'vetoSig' | 'resetCheckSig'>;
  readonly httpPost: SecretHttpPost;
  readonly clock?: Pick<Clock, 'now' | 'setTimer'>;
}

const NO_ANSWER = { status: 0, body: null };

/**
 * Whether the reset that the server no longer stops is stopped already: by another device, or by an earlier try whose
 * response was lost.
 */
async function wasStopped(context: ResetContext, veto: SignedVeto, landsAt: number): Promise<boolean> {
  const { clock = systemClock } = context;
  if (clock.now() >= landsAt) return false;
  const found = await checkPendingReset(context, veto.userId).catch(() => null);
  return found?.kind === 'none' || (found?.kind === 'pending' && found.resetId !== veto.resetId);
}

/** Sends a veto again and again for as long as it can still matter. */
async function postVeto(context: ResetContext, veto: SignedVeto, landsAt: number): Promise<boolean> {
  const { httpPost, clock = systemClock } = context;
  const start = clock.now();
  const deadline = Math.min(landsAt, start + SECRET_RESET_DELAY_MS) + SECRET_RESET_HOLD_MAX_MS;
  let until = deadline;
  do {
    const { userId, resetId, sig } = veto;
    const { status, body } = await httpPost('/secret/reset-veto', { userId, resetId, sig }).catch(
      () => NO_ANSWER,
    );
    if (status === 200) return (isObject(body) && body.ok === true) || wasStopped(context, veto, landsAt);
    if (status !== 0 && status !== 503 && status !== 429) return false;
    // A busy server still knows of the reset when it is back, so the veto is tried for longer.
    if (status !== 0) until = Math.max(deadline, start + BUSY_HELD_MS);
    await pause(clock, status === 429 ? BUSY_AGAIN_MS : AGAIN_MS);
  } while (clock.now() < until);
  return false;
}

export async function vetoReset(
  context: ResetContext,
  userId: string,
  resetId: string,
  landsAt: number,
): Promise<boolean> {
  const sig = await context.vault.vetoSig(userId, resetId);
  if (!sig || !Number.isSafeInteger(landsAt)) return false;
  return postVeto(context, { userId, resetId, sig }, landsAt);
}

export type PendingResetCheck =
  | { readonly kind: 'pending'; readonly resetId: string; readonly landsAt: number }
  /** "unsignable": this device no longer holds the account's identity. */
  | { readonly kind: 'none' | 'unknown' | 'unsignable' };

/**
 * Whether a new identity waits for this account. Works while signed out. There is no retry: an account that the server
 * doesn't know must not delay the warning about the next one.
 */
export async function checkPendingReset(
  { vault, httpPost, clock = systemClock }: ResetContext,
  userId: string,
): Promise<PendingResetCheck> {
  const ask = async (ts: number) => {
    const signed = await vault.resetCheckSig(userId, ts);
    if (!signed) return null;
    return httpPost('/secret/reset-check', { userId, ts, sig: signed.sig }).catch(() => NO_ANSWER);
  };
  let answer = await ask(clock.now());
  if (!answer) return { kind: 'unsignable' };
  // The server takes only a request that is signed for its present time, and this phone's clock may be off.
  if (answer.status === 200 && isObject(answer.body) && Number.isFinite(answer.body.serverTime)) {
    answer = (await ask(answer.body.serverTime as number)) ?? answer;
    // The time was right now: the account has other keys than this phone.
    if (answer.status === 200 && isObject(answer.body) && answer.body.ok === false)
      return { kind: 'unsignable' };
  }
  return answer.status === 200 ? readCheck(answer.body) : { kind: 'unknown' };
}

function readCheck(body: unknown): PendingResetCheck {
  if (!isObject(body) || body.ok !== true) return { kind: 'unknown' };
  const { pending } = body;
  if (pending === undefined || pending === null) return { kind: 'none' };
  const isSound =
    isObject(pending) && typeof pending.resetId === 'string' && Number.isFinite(pending.landsAt);
  if (!isSound) return { kind: 'unknown' };
  const { resetId, landsAt } = pending as { resetId: string; landsAt: number };
  return { kind: 'pending', resetId, landsAt };
}

export interface KeptVeto extends SignedVeto {
  readonly landsAt: number;
  readonly serverUrl: string;
}

/** Stores the vetoes that the server has not answered, so that they survive the end of the app. */
export interface KeptVetoes {
  load(): Promise<readonly KeptVeto[]>;
  save(vetoes: readonly KeptVeto[]): Promise<void>;
}

interface VetoParts {
  readonly vault: ResetContext['vault'];
  readonly serverUrl: () => string;
  readonly postTo: (serverUrl: string) => SecretHttpPost;
  readonly vetoes: KeptVetoes;
  readonly clock: Clock;
}

/** The vetoes in progress. Each stays with the server on which it began, whoever signs in where meanwhile. */
export class Vetoes {
  private readonly running = new Map<string, Promise<boolean>>();
  private readonly inTurn = createMutex();

  constructor(private readonly parts: VetoParts) {}

  isRunning(resetId: string): boolean {
    return this.running.has(resetId);
  }

  async veto(userId: string, resetId: string, landsAt: number): Promise<boolean> {
    const running = this.running.get(resetId);
    if (running) return running;
    const serverUrl = this.parts.serverUrl();
    const started = (async () => {
      const sig = await this.parts.vault.vetoSig(userId, resetId);
      if (!sig || !Number.isSafeInteger(landsAt)) return false;
      return this.post({ userId, resetId, sig, landsAt, serverUrl });
    })();
    return this.keep(resetId, started);
  }

  private keep(resetId: string, started: Promise<boolean>): Promise<boolean> {
    const done = started.finally(() => this.running.delete(resetId));
    this.running.set(resetId, done);
    return done;
  }

  private async post(veto: KeptVeto): Promise<boolean> {
    const { vault, postTo, clock } = this.parts;
    const others = (kept: readonly KeptVeto[]) => kept.filter(({ resetId }) => resetId !== veto.resetId);
    void this.change((kept) => [...others(kept), veto]);
    const stopped = await postVeto({ vault, httpPost: postTo(veto.serverUrl), clock }, veto, veto.landsAt);
    await this.change(others);
    return stopped;
  }

  private change(step: (kept: readonly KeptVeto[]) => readonly KeptVeto[]): Promise<unknown> {
    const { vetoes } = this.parts;
    return this.inTurn(async () => vetoes.save(step(await vetoes.load()))).catch(() => {});
  }

  /** Continues the vetoes that the end of the app has cut off. */
  async resume(): Promise<void> {
    const kept = await this.parts.vetoes.load().catch(() => []);
    for (const veto of kept) {
      if (!this.running.has(veto.resetId)) void this.keep(veto.resetId, this.post(veto));
    }
  }
}
