import { useCallback, useEffect, useRef, useState } from 'react';
import { log } from '../../../platform/log';
import { useLatest } from '../../../state/hooks/useLatest';
import { FORWARD_UNEXPECTED_TEXT, forwardNothingLeftText } from '../../../vocabulary/chat/forwarding';
import type { SendExtras } from '../../../vocabulary/chat/messages';
import type { ForwardDestination, ForwardSubject } from './forwarding';

/** What to do with attachments that are not ready: wait for them, leave those out, or send the text alone. */
type ForwardMode = 'wait' | 'drop' | 'none';

interface ForwardProblem {
  readonly text: string;
  readonly retryable: boolean;
  /** How the forward can go on, and how many attachments that leaves behind. */
  readonly without?: { readonly mode: Exclude<ForwardMode, 'wait'>; readonly count: number };
}

export type ForwardSendState =
  | { readonly kind: 'idle' }
  /** The attachments are on their way to that destination. */
  | { readonly kind: 'busy'; readonly destRef: string }
  | ({ readonly kind: 'problem'; readonly dest: ForwardDestination } & ForwardProblem);

/** Takes the attachments along: what goes into the message for them, and how many stay behind. */
export type CarryMedia = (
  subject: ForwardSubject,
  destination: ForwardDestination,
  mode: Exclude<ForwardMode, 'none'>,
) => Promise<
  | { readonly extras: SendExtras; readonly leftBehind: number; readonly problem?: undefined }
  | { readonly problem: ForwardProblem }
>;

interface ForwardSendOptions {
  readonly subject: ForwardSubject | null;
  /** Null while attachments can't be forwarded; the text then goes alone. */
  readonly carryMedia: CarryMedia | null;
  /** Sends the subject's body with these fields; false when it could not, which it then says itself. */
  readonly post: (destination: ForwardDestination, extras: SendExtras) => boolean;
  readonly onSent: (destination: ForwardDestination, leftBehind: number) => void;
}

const IDLE: ForwardSendState = { kind: 'idle' };

/** Sends a message on to other conversations, one forward at a time. */
export function usePhoneForwardSend(options: ForwardSendOptions) {
  const { subject } = options;
  const latest = useLatest(options);
  const [held, setHeld] = useState({ subject, state: IDLE });
  // What was held for another message says nothing about this one.
  const state = held.subject === subject ? held.state : IDLE;
  const lastRun = useRef(0);
  useEffect(
    () => () => {
      lastRun.current += 1;
    },
    [],
  );

  const run = useCallback(
    async (destination: ForwardDestination, mode: ForwardMode) => {
      const { subject, carryMedia } = latest.current;
      if (!subject) return;
      lastRun.current += 1;
      const thisRun = lastRun.current;
      const isStale = () => thisRun !== lastRun.current || latest.current.subject !== subject;
      const show = (state: ForwardSendState) => setHeld({ subject, state });
      const fail = (problem: ForwardProblem) => show({ kind: 'problem', dest: destination, ...problem });
      const { ref, messageId, body, attachments } = subject;
      let extras: SendExtras = { forwardOf: { ref, messageId } };
      let leftBehind = attachments.length;
      try {
        if (mode !== 'none' && carryMedia && attachments.length > 0) {
          show({ kind: 'busy', destRef: destination.ref });
          const carried = await carryMedia(subject, destination, mode);
          if (isStale()) return;
          if (carried.problem) return fail(carried.problem);
          extras = { ...carried.extras, ...extras };
          leftBehind = carried.leftBehind;
        }
        if (body.trim() === '' && leftBehind === attachments.length) {
          return fail({ text: forwardNothingLeftText(leftBehind, 0), retryable: false });
        }
        show(IDLE);
        const { post, onSent } = latest.current;
        if (post(destination, extras)) onSent(destination, leftBehind);
      } catch (error) {
        log.error('[forward] stopped unexpectedly:', error instanceof Error ? error.message : error);
        if (!isStale()) fail({ text: FORWARD_UNEXPECTED_TEXT, retryable: true });
      }
    },
    [latest],
  );

  return {
    state,
    send: (destination: ForwardDestination) => void run(destination, 'wait'),
    retry: () => {
      if (state.kind === 'problem' && state.retryable) void run(state.dest, 'wait');
    },
    sendWithout: () => {
      if (state.kind === 'problem' && state.without) void run(state.dest, state.without.mode);
    },
  };
}
