// Access to the phone's own ringer for incoming calls. Without one, the app rings only on its own screen.
import { type Ringer, type RingerEvent, ringer } from '../platform/notifications/ringer';
import { type SecureTokenStore, secureTokenStore } from '../state/stores/secureTokenStore';
import { DEFAULT_SERVER_URL, JOIN_TOKEN } from '../vocabulary/config';
import { httpBase, serverUrlOf } from '../vocabulary/server';

/** What the ringer needs to decline a call by itself, while the app isn't running. */
interface DeclineGrant {
  readonly nonce: string;
  readonly url: string;
  readonly joinToken: string;
}

export interface RingerListener {
  onAnswer(): void;
  onDecline(): void;
  onRingStart?(): void;
  onRingStop?(): void;
}

const EVENTS: readonly RingerEvent[] = ['onAnswer', 'onDecline', 'onRingStart', 'onRingStop'];

export function createCallNotify(native: Ringer | null, tokenStore: Pick<SecureTokenStore, 'getServerUrl'>) {
  const showIncomingCall = (name?: string | null, tag?: string | null, grant?: DeclineGrant | null): void =>
    native?.showIncomingCall(
      name ?? null,
      tag ?? null,
      grant?.nonce ?? null,
      grant?.url ?? null,
      grant?.joinToken ?? null,
    );

  const cancelIncomingCall = (tag?: string | null): void => native?.cancel(tag ?? null);

  async function declineGrant(nonce: string): Promise<DeclineGrant> {
    const stored = await tokenStore.getServerUrl().catch(() => null);
    const serverUrl = (stored && serverUrlOf(stored)) ?? DEFAULT_SERVER_URL;
    return { nonce, url: `${httpBase(serverUrl)}/call/decline`, joinToken: JOIN_TOKEN };
  }

  return {
    /** Whether the phone itself rings, also over the lock screen and while the app is closed. */
    hasRinger: native !== null,
    showIncomingCall,
    /** Without a tag it ends every ring. */
    cancelIncomingCall,
    isRinging: (): boolean => native?.isRinging() ?? false,
    /** Returns the function that removes all listeners. */
    addCallActionListener(listener: RingerListener): () => void {
      const ends = EVENTS.map((event) => {
        const act = listener[event];
        return act && native?.addListener(event, () => act());
      });
      return () => {
        for (const end of ends) end?.();
      };
    },
    canUseFullScreenIntent: (): boolean => native?.canUseFullScreenIntent() ?? true,
    openFullScreenIntentSettings: (): void => native?.openFullScreenIntentSettings(),

    /** Rings for a call that was announced by a push message. */
    async displayIncomingCallNotification(tag?: string, nonce?: string): Promise<void> {
      showIncomingCall(null, tag, nonce ? await declineGrant(nonce) : null);
    },
    cancelIncomingCallNotification: cancelIncomingCall,
  };
}

export type CallNotify = ReturnType<typeof createCallNotify>;

export const {
  hasRinger,
  showIncomingCall,
  cancelIncomingCall,
  isRinging,
  addCallActionListener,
  canUseFullScreenIntent,
  openFullScreenIntentSettings,
  displayIncomingCallNotification,
  cancelIncomingCallNotification,
} = createCallNotify(ringer, secureTokenStore);
