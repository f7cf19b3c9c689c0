import type { Synchroniser } from './contracts';

/** A part of the app beyond the chats (calls, media, a company's time) as the phone takes it in. */
export interface Subsystem {
  /** By the name under which the phone offers their api, in the order in which they hear frames. */
  readonly synchronisers: Readonly<Record<string, Synchroniser<object>>>;
  /** Deletes what the device keeps of the account, at sign-out. */
  forget?(): void | Promise<void>;
  /** Whether something is under way that a new start of the app would cut off. */
  isAtWork?(): boolean;
  dispose?(): void;
}
