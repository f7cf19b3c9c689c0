import { useCallback, useEffect, useRef, useState } from 'react';
import type { CarryMedia, CarryMode, ForwardProblem } from '../../../media/send/forwardMedia';
import { log } from '../../../platform/log';
import { useLatest } from '../../../state/hooks/useLatest';
import { FORWARD_UNEXPECTED_TEXT, forwardNothingLeftText } from '../../../vocabulary/chat/forwarding';
import type { SendExtras } from '../../../vocabulary/chat/messages';
import { refOf } from '../../../vocabulary/chat/places';
import type { ForwardDestination, ForwardSubject } from './forwarding';

/** "none": only the text is forwarded. */
type ForwardMode = CarryMode | 'none';

export type ForwardSendState =
  | { readonly kind: 'idle' }
  /** The attachments are being sent to this destination. */
  | { readonly kind: 'busy'; readonly destRef: string }
  | ({ readonly kind: 'problem'; readonly dest: ForwardDestination } & ForwardProblem);

interface ForwardSendOptions {
  readonly subject: ForwardSubject | null;
  /** Null while attachments can't be forwarded; the text then goes alone. */
  readonly carryMedia: CarryMedia | null;
  /** Sends the subject's text with these fields. Returns false if that failed, which `post` tells the person itself. */
  readonly post: (destination: ForwardDestination, extras: SendExtras) => boolean;
  readonly onSent: (destination: ForwardDestination, leftBehind: number) => void;
}

const IDLE: ForwardSendState = { kind: 'idle' };

/** Sends a message on to other conversations, one forward at a time. */
export function usePhoneForwardSend(options: ForwardSendOptions) {
  const { subject } = options;
  const latest = useLatest(options);
  const [held, setHeld] = useState({ subject, state: IDLE });
  // A state that belongs to another message doesn't apply to this one.
  const state = held.subject === subject ? held.state : IDLE;
  const lastRun = useRef({ subject, ending: new AbortController() });
  // A forward ends with its message in the sheet, and so do its uploads.
  useEffect(
    () => () => {
      if (lastRun.current.subject === subject) lastRun.current.ending.abort();
    },
    [subject],
  );

  const run = useCallback(
    async (destination: ForwardDestination, mode: ForwardMode) => {
      const { subject, carryMedia } = latest.current;
      if (!subject) return;
      lastRun.current.ending.abort();
      const ending = new AbortController();
      lastRun.current = { subject, ending };
      const { signal } = ending;
      const show = (state: ForwardSendState) => setHeld({ subject, state });
      const fail = (problem: ForwardProblem) => show({ kind: 'problem', dest: destination, ...problem });
      const { ref, messageId, body, attachments } = subject;
      let extras: SendExtras = { forwardOf: { ref, messageId } };
      let leftBehind = attachments.length;
      let discard = () => {};
      try {
        if (mode !== 'none' && carryMedia && attachments.length > 0) {
          show({ kind: 'busy', destRef: refOf(destination.place) });
          const carried = await carryMedia(subject, refOf(destination.place), mode, signal);
          if (!carried.problem) discard = carried.discard;
          if (signal.aborted) return discard();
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
        else discard();
      } catch (error) {
        discard();
        if (signal.aborted) return;
        log.error('[forward] stopped unexpectedly:', error instanceof Error ? error.message : error);
        fail({ text: FORWARD_UNEXPECTED_TEXT, retryable: true });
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
