// Texts about Direct-only attachments: the placeholder while one is not on this device yet, and the delivery line for
// its sender.
import { formatBytes } from '../bytes';
import { knownOf } from '../closedLists';
import { MOBILE_DIRECT_RECEIVE_MAX_BYTES } from '../limits';
import { formatEta } from './eta';
import type { MediaDirectState } from './media';
import { safeFileName } from './mediaFiles';
import type { TileAction, TileCopy } from './mediaTexts';

export { isDirectAttachment } from './retention';

const END_REASONS = ['left', 'failed', 'gone'] as const;
type DirectEndReason = (typeof END_REASONS)[number];
export const knownEndReason = (value: unknown): DirectEndReason | undefined => knownOf(END_REASONS, value);

interface DirectSender {
  readonly senderName: string;
  /** Sent by the signed-in user from another of their devices. */
  readonly self: boolean;
  readonly senderOnPhoneOnly: boolean;
}

export interface DirectTileOptions {
  /** Seconds left. */
  readonly eta?: number;
  readonly failReason?: DirectEndReason;
  /** The device that failed to serve was one of the user's own. */
  readonly failOwn?: boolean;
  /** When the next attempt is due; counted down from `now`. */
  readonly retryAt?: number;
  readonly now?: number;
  /** The fraction that was received before an interruption. */
  readonly pausedAt?: number;
}

/** A fraction as whole percent, rounded down. Never 100, which only a finished transfer shows. */
const percent = (fraction: number, least: number): number =>
  Math.min(99, Math.max(least, Math.floor(fraction * 100)));
const pausedPercent = (fraction: number | undefined): number | undefined =>
  fraction !== undefined && fraction > 0 ? percent(fraction, 1) : undefined;

const tile = (label: string, a11y: (item: string) => string, action?: TileAction): TileCopy => ({
  label,
  a11y,
  action,
});

export function directTileCopy(
  state: MediaDirectState | undefined,
  who: DirectSender,
  progress?: number,
  failed = false,
  options: DirectTileOptions = {},
): TileCopy {
  const sender = who.senderName || 'the sender';
  const paused = pausedPercent(options.pausedAt);
  const stalled = state === undefined || state === 'waiting' || state === 'tap';
  if (failed && (stalled || (state === 'sending' && progress === undefined))) {
    return failedTile(sender, who.self || options.failOwn === true, paused, options);
  }
  return (who.self && ownDeviceTile(state)) || stateTile(state, sender, who, progress, paused, options.eta);
}

function failedTile(
  sender: string,
  own: boolean,
  paused: number | undefined,
  { failReason, retryAt, now }: DirectTileOptions,
): TileCopy {
  const pausedLabel = paused === undefined ? '' : `paused at ${paused}%, `;
  const pausedSpoken = paused === undefined ? '' : `, paused at ${paused} percent`;
  if (failReason === 'left') {
    const cause = own ? 'Your other device went offline' : `${sender} left Rozerivu`;
    const spoken = own ? 'your other device went offline' : cause;
    const tail = own ? 'continues when it’s back' : 'continues when they’re back';
    return tile(
      `${cause} — ${pausedLabel}${tail}`,
      (item) => `${item}: ${spoken}${pausedSpoken}. It ${tail}, or Get to ask again`,
      'want',
    );
  }
  return tile(
    `Couldn’t receive — ${pausedLabel}${retryText(retryAt, now)}`,
    (item) =>
      `${item}, couldn’t be received${pausedSpoken}. It is tried again by itself, or Get to ask again`,
    'want',
  );
}

function retryText(retryAt: number | undefined, now: number | undefined): string {
  if (retryAt === undefined || now === undefined) return 'retrying shortly';
  const seconds = Math.ceil((retryAt - now) / 1000);
  return seconds > 0 ? `retrying in ${seconds} s` : 'retrying…';
}

/** Texts for media that this account sent from another device; undefined where everybody reads the same. */
function ownDeviceTile(state: MediaDirectState | undefined): TileCopy | undefined {
  switch (state) {
    case 'waiting':
      return tile('Waiting for your other device', (item) => `${item}, waiting for your other device`);
    case 'tap':
      return tile(
        'Get it from your other device',
        (item) => `${item}, sent directly. Get it from your other device`,
        'want',
      );
    case 'delivered':
      return tile(
        'Get it again',
        (item) => `${item} is not on this device. Get it again from your other device`,
        'want',
      );
    case 'unservable':
      return tile(
        'Not available — your devices no longer have it',
        (item) => `${item} is not available. Your devices no longer have it`,
      );
    default:
      return undefined;
  }
}

function stateTile(
  state: MediaDirectState | undefined,
  sender: string,
  who: DirectSender,
  progress: number | undefined,
  paused: number | undefined,
  eta: number | undefined,
): TileCopy {
  switch (state) {
    case undefined:
      return tile('Direct only', (item) => `${item}, sent directly`);
    case 'waiting': {
      const until = `${sender}${who.senderOnPhoneOnly ? ' to open Rozerivu' : ' to be online'}`;
      const here = paused === undefined ? '' : ` — ${paused}% here`;
      const hereSpoken = paused === undefined ? '' : `, ${paused} percent here`;
      return tile(`Waiting for ${until}${here}`, (item) => `${item}, waiting for ${until}${hereSpoken}`);
    }
    case 'sending': {
      const left = eta === undefined ? undefined : formatEta(eta);
      const done = progress === undefined ? undefined : percent(progress, 0);
      const doneSpoken = done === undefined ? '' : `, ${done} percent`;
      const leftSpoken = left === undefined ? '' : `, ${left}`;
      return tile(
        done === undefined ? 'Receiving…' : `Receiving ${done}%${left === undefined ? '' : ` · ${left}`}`,
        (item) => `${item}, receiving${doneSpoken}${leftSpoken}`,
      );
    }
    case 'delivered':
      return tile(
        'Get it again',
        (item) => `${item} is not on this device. Get it again from ${sender}`,
        'want',
      );
    case 'tap':
      return tile(`Get it from ${sender}`, (item) => `${item}, sent directly. Get it from ${sender}`, 'want');
    case 'phone-too-large':
      return tile(
        `Over ${formatBytes(MOBILE_DIRECT_RECEIVE_MAX_BYTES)} — open it on your computer`,
        (item) => `${item} is too large for the phone. Open it on your computer`,
      );
    case 'unservable':
      return tile(
        `Not available — ${sender}’s devices no longer have it`,
        (item) => `${item} is not available. ${sender}’s devices no longer have it`,
      );
    case 'deleted':
      return tile('Deleted', (item) => `${item} was deleted`);
    case 'not-allowed':
      return tile('No access', (item) => `${item}, you no longer have access`);
    default:
      return tile(
        'Couldn’t ask — try again',
        (item) => `${item}, couldn’t ask for it. Get to try again`,
        'want',
      );
  }
}

/** The sender's line under a Direct-only message; `serving` is the fraction of a running send. */
export function directDeliveryLine(
  delivery: readonly { readonly userId: string; readonly delivered: boolean }[] | undefined,
  nameOf: (userId: string) => string | undefined,
  isGroup: boolean,
  serving?: number,
  servingEta?: number,
  sendPausedAt?: number,
): string | undefined {
  const receivers = delivery ?? [];
  const [receiver] = receivers;
  const done = receivers.filter((one) => one.delivered).length;
  if (serving !== undefined && (!receiver || done < receivers.length)) {
    const left = servingEta === undefined ? '' : ` · ${formatEta(servingEta)}`;
    return `Sending ${percent(serving, 0)}%${left}`;
  }
  if (!receiver) return undefined;
  if (isGroup || receivers.length > 1) {
    if (done === receivers.length) return 'Delivered to everyone';
    return done === 0 ? 'Waiting for everyone' : `Delivered to ${done} of ${receivers.length}`;
  }
  if (receiver.delivered) return 'Delivered';
  const paused = pausedPercent(sendPausedAt);
  const pausedAt = paused === undefined ? '' : ` — paused at ${paused}%`;
  return `Waiting for ${nameOf(receiver.userId) || 'them'}${pausedAt}`;
}

/** The line without its running figures: a screen reader tells the start and the end, not each percent. */
export const directLineSpoken = (line: string): string =>
  line.replace(/^Sending \d+%(?: · [^·—]*? left)?/, 'Sending');

/** Cleans the file name that came with a direct attachment; undefined when it has none. */
export function cleanDirectName(name: unknown): string | undefined {
  if (typeof name !== 'string' || name.trim() === '') return undefined;
  return safeFileName(name);
}
