// The phone's own ringing, which goes on without the app. A page rings by itself, and has none: `ringer` is null. While
// no page is open, the service worker rings with a notification: see `ringer.worker.ts`.
export type RingerEvent = 'onAnswer' | 'onDecline' | 'onRingStart' | 'onRingStop';

/** The system's own ringing screen for incoming calls. */
export interface Ringer {
  showIncomingCall(
    name: string | null,
    tag: string | null,
    nonce: string | null,
    url: string | null,
    joinToken: string | null,
  ): void;
  /** Without a tag, everything that rings stops. */
  cancel(tag: string | null): void;
  isRinging(): boolean;
  canUseFullScreenIntent(): boolean;
  openFullScreenIntentSettings(): void;
  addListener(event: RingerEvent, listener: () => void): () => void;
}

export const ringer: Ringer | null = null as Ringer | null;
