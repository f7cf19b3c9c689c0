export interface Restart {
  /** Starts the app anew, without anything that it holds in memory. */
  now(): void;
  /** Whether a new start brings the newest version along. */
  readonly bringsUpdate: boolean;
}

export const restart: Restart = {
  now: () => location.reload(),
  bringsUpdate: true,
};
