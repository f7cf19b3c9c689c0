// For a native app only: in a browser calls ring inside the app, and `ringer` is null.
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
  /** Null ends whatever rings. */
  cancel(tag: string | null): void;
  isRinging(): boolean;
  canUseFullScreenIntent(): boolean;
  openFullScreenIntentSettings(): void;
  addListener(event: RingerEvent, listener: () => void): () => void;
}

/** A browser has none: calls ring in the app alone. */
export const ringer: Ringer | null = null as Ringer | null;
