import { useEffect } from 'react';
import { clearAllMutes } from '../account/notices/mutes';
import { clearTimeNotifications } from '../account/notices/notifications';
import type { SessionPhase } from '../account/session/session';
import { forgetPlace, type MobileCall } from './neighbours/calls';
import type { OpenPlaceActions } from './shell/useOpenPlaces';

/** What one account leaves on the screen and on the device is gone before the next one comes. */
export function useSignedOutClearing(
  phase: SessionPhase,
  call: MobileCall | null,
  { closeThread, closeProfile }: OpenPlaceActions,
): void {
  const signedOut = phase === 'signed-out';
  const leave = call && call.phase !== 'idle' ? call.leave : null;
  useEffect(() => {
    if (signedOut) leave?.();
  }, [signedOut, leave]);
  useEffect(() => {
    if (!signedOut) return;
    closeThread();
    closeProfile();
    forgetPlace();
    clearAllMutes();
    void clearTimeNotifications();
  }, [signedOut, closeThread, closeProfile]);
}
