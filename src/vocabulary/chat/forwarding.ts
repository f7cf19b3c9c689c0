// Which attachments travel with a forwarded message, under which retention, and what is said about
// those that don't.
import { type Attachment, forwardMediaStep, type MediaOutcome, type UploadRefusal } from '../files/media';
import { type FormatBytes, mediaUploadRefusedText, storageUsedSuffix } from '../files/mediaTexts';
import {
  forwardRetention,
  isDirectAttachment,
  knownMediaRetentionPick,
  type RetentionPick,
} from '../files/retention';

export interface ForwardLoad<Item> {
  readonly outcome: MediaOutcome;
  /** The prepared upload; set when `outcome` is "ready". */
  readonly item?: Item;
}

export interface ForwardPlanInput<Item> {
  readonly attachments: readonly Attachment[];
  /** The target offers different retention times for attachments. */
  readonly tiered: boolean;
  /** The target can receive attachments directly from phone to phone, without a copy on the server. */
  readonly direct?: boolean;
  readonly choice?: RetentionPick;
  /** "wait" stops the forward while attachments are still loading; otherwise it goes without them. */
  readonly waiting: 'wait' | (string & {});
  readonly load: (attachment: Attachment) => Promise<ForwardLoad<Item>>;
}

export type ForwardPlan<Item> =
  | { readonly kind: 'wait'; readonly waiting: number; readonly ready: number }
  | {
      readonly kind: 'go';
      readonly items: readonly Item[];
      /** The source attachments that `items` stand for, in the same order. */
      readonly carried: readonly Attachment[];
      readonly dropped: number;
      /** How many of the dropped attachments may be kept for one day only, which the target doesn't offer. */
      readonly oneDayBlocked: number;
      readonly retention?: RetentionPick;
    };

export const FORWARD_UNEXPECTED_TEXT = "Couldn't forward just now.";

export function forwardPick(target: {
  readonly tiered: boolean;
  readonly direct: boolean;
  readonly carriesDirect: boolean;
  readonly oneDay: boolean;
  readonly choice?: RetentionPick;
}): RetentionPick | undefined {
  const { tiered, direct, carriesDirect, oneDay, choice } = target;
  if (direct && (carriesDirect || choice === 'direct')) return 'direct';
  if (!tiered) return undefined;
  return forwardRetention(oneDay ? '1d' : undefined, choice === 'direct' ? '30d' : choice);
}

export async function planForwardMedia<Item>(input: ForwardPlanInput<Item>): Promise<ForwardPlan<Item>> {
  const { attachments, tiered, choice, load } = input;
  const direct = input.direct === true;
  let oneDayBlocked = 0;
  const candidates = attachments.filter((att) => {
    if (att.retention !== undefined && !knownMediaRetentionPick(att.retention)) return false;
    if (att.retention === '1d' && !tiered) {
      oneDayBlocked++;
      return false;
    }
    return direct || !isDirectAttachment(att);
  });

  // `async`, so that a load that throws synchronously is a rejection like any other.
  const loads = await Promise.allSettled(candidates.map(async (att) => load(att)));
  const items: Item[] = [];
  const carried: Attachment[] = [];
  let waiting = 0;
  loads.forEach((settled, index) => {
    const { outcome, item }: ForwardLoad<Item> =
      settled.status === 'fulfilled' ? settled.value : { outcome: 'retry' };
    const step = forwardMediaStep(outcome);
    if (step === 'wait') waiting++;
    if (step !== 'carry' || item === undefined) return;
    items.push(item);
    carried.push(candidates[index]!);
  });

  if (waiting > 0 && input.waiting === 'wait') return { kind: 'wait', waiting, ready: items.length };
  return {
    kind: 'go',
    items,
    carried,
    dropped: attachments.length - carried.length,
    oneDayBlocked,
    retention: forwardPick({
      tiered,
      direct,
      carriesDirect: carried.some(isDirectAttachment),
      oneDay: carried.some((att) => att.retention === '1d'),
      choice,
    }),
  };
}

export const forwardWaitingText = (n: number): string =>
  n === 1
    ? "One attachment isn't on this device yet and couldn't be loaded just now."
    : `${n} attachments aren't on this device yet and couldn't be loaded just now.`;

/** The note under the preview of a forward that leaves attachments out. */
export function forwardImagesNote(message: {
  readonly carries: boolean;
  readonly priorDropped: number;
  readonly attachments: number;
}): string | undefined {
  const { carries, priorDropped, attachments } = message;
  const n = carries ? priorDropped : priorDropped + attachments;
  if (n === 0) return undefined;
  if (carries) {
    return n === 1
      ? 'One attachment was already missing from this message and stays missing.'
      : `${n} attachments were already missing from this message and stay missing.`;
  }
  return n === 1
    ? "The attachment won't be forwarded — only the text."
    : `The ${n} attachments won't be forwarded — only the text.`;
}

const FINAL_REFUSALS: readonly string[] = ['denied', 'too-large', 'storage-off', 'kind-off'];

export const forwardUploadRetryable = (refusal: UploadRefusal | undefined): boolean =>
  !refusal || !FINAL_REFUSALS.includes(refusal.reason);

export function forwardUploadFailedText(
  refusal: UploadRefusal | undefined,
  formatBytes: FormatBytes,
): string {
  switch (refusal?.reason) {
    case undefined:
      return "Couldn't upload the attachments just now.";
    case 'denied':
      return "You can't post attachments there.";
    case 'kind-off':
      return "Files, videos and notes can't be forwarded right now.";
    case 'quota':
      return `Your server storage is full${storageUsedSuffix(refusal!, formatBytes)}. Remove older server copies under You › Images & files, then try again.`;
    default:
      return mediaUploadRefusedText(refusal!, formatBytes);
  }
}

/** Shown when the server didn't accept a retention of one day for an attachment that is uploaded again. */
export const forwardOneDayGrantText = (n: number): string =>
  n === 1
    ? "This attachment was sent to be kept for 1 day, and this device can't send it that way yet. Try again in a moment."
    : "These attachments were sent to be kept for 1 day, and this device can't send them that way yet. Try again in a moment.";

/** Shown when nothing is left to forward: a message without text, none of whose attachments can go along. */
export function forwardNothingLeftText(n: number, oneDayBlocked: number): string {
  if (oneDayBlocked > 0) {
    return n === 1
      ? "This attachment was sent to be kept for 1 day, and it can't be kept that briefly here. Forward it to a direct message or group instead."
      : "These attachments were sent to be kept for 1 day, and they can't be kept that briefly here. Forward them to a direct message or group instead.";
  }
  return n === 1
    ? "This attachment can't be forwarded — it's no longer available."
    : "These attachments can't be forwarded — they're no longer available.";
}
