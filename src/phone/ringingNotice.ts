import type { IncomingCall } from '../calls/callInvites';
import type { AppState } from '../platform/appState';
import type { Readable } from '../state/store';

interface RingingNoticeParts {
  readonly ringing: Readable<IncomingCall | null>;
  readonly appState: AppState;
  readonly display: (name: string, line: string, callTag: string | undefined) => unknown;
  readonly cancel: () => unknown;
}

/**
 * Shows a notification while a call rings behind other apps, for phones whose system doesn't ring for the app. In front,
 * the app rings by itself, and takes away what the service worker has shown. Returns the function that ends it.
 */
export function followRinging({ ringing, appState, display, cancel }: RingingNoticeParts): () => void {
  const look = (isInFront: boolean, call: IncomingCall | null) => `${isInFront} ${call?.roomId}`;
  let last = look(false, null);
  const follow = () => {
    const call = ringing.get();
    const isInFront = appState.current() === 'active';
    const now = look(isInFront, call);
    if (now === last) return;
    last = now;
    if (isInFront || !call) cancel();
    else {
      const line = call.kind === 'video' ? 'wants to video call…' : 'is calling…';
      display(call.from.displayName, line, call.callTag);
    }
  };
  follow();
  const ends = [ringing.subscribe(follow), appState.onChange(follow)];
  return () => {
    for (const end of ends) end();
    cancel();
  };
}
