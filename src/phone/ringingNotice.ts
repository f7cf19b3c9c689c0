import type { IncomingCall } from '../calls/callInvites';
import type { AppState } from '../platform/appState';
import type { Readable } from '../state/store';

interface RingingNoticeParts {
  readonly ringing: Readable<IncomingCall | null>;
  readonly appState: AppState;
  readonly display: (name: string, line: string) => unknown;
  readonly cancel: () => unknown;
}

/**
 * Shows a notification while a call rings behind other apps, for phones whose system doesn't ring for the app. Returns
 * the function that ends it.
 */
export function followRinging({ ringing, appState, display, cancel }: RingingNoticeParts): () => void {
  let told: IncomingCall | null = null;
  const follow = () => {
    const call = appState.current() === 'active' ? null : ringing.get();
    if (call?.roomId === told?.roomId) return;
    told = call;
    if (call) display(call.from.displayName, call.kind === 'video' ? 'wants to video call…' : 'is calling…');
    else cancel();
  };
  follow();
  const ends = [ringing.subscribe(follow), appState.onChange(follow)];
  return () => {
    for (const end of ends) end();
    if (told) cancel();
  };
}
