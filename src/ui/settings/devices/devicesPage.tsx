import { useEffect, useState } from 'react';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { useMinute } from '../../../state/hooks/useMinute';
import { useOverdue } from '../../../state/hooks/useOverdue';
import type { DeviceSession } from '../../../vocabulary/people/people';
import { SettingsAction } from '../../controls/settings/SettingsAction';
import { SettingsNote } from '../../controls/settings/SettingsNote';
import { SettingsSection } from '../../controls/settings/SettingsSection';
import { CANCEL, showAlert } from '../../overlays/alert';
import type { Settings } from '../settings';
import type { SettingsPage } from '../settingsPage';
import { useSettings } from '../useSettings';
import { DeviceRow } from './DeviceRow';
import {
  BOTS_SURVIVE_SIGN_OUT,
  devicesSummary,
  SIGN_OUT_OTHERS_HINT,
  sessionActivityLabel,
  sessionMediaKeysLabel,
  sessionSignedInLabel,
  signOutOthersConfirm,
  sortSessions,
} from './deviceTexts';

const LOAD_PATIENCE_MS = 8000;

/** The signed-in devices; null while there is no list of the current connection. */
const currentSessions = ({ phone: { gateway } }: Settings): readonly DeviceSession[] | null =>
  gateway.authed && gateway.sessions.sessionsFresh ? gateway.sessions.sessions : null;

/** The confirmation said "straight away", so a failure is told even if the page has closed since. */
async function tellFailure(ended: Promise<boolean>, what: string): Promise<void> {
  if (!(await ended)) showAlert(`Couldn’t sign ${what} out.`, 'Check your connection and try again.');
}

function Loading({ hasRows, onRetry }: { readonly hasRows: boolean; readonly onRetry: () => void }) {
  const late = useOverdue(true, LOAD_PATIENCE_MS);
  if (!late) return hasRows ? null : <SettingsNote>Loading your devices…</SettingsNote>;
  return (
    <>
      <SettingsNote tone="error">Couldn’t load your devices. You may be offline.</SettingsNote>
      <SettingsAction label="Try again" onPress={onRetry} />
    </>
  );
}

function DevicesSection() {
  const settings = useSettings();
  const { gateway } = settings.phone;
  const { requestSessions, revokeSession, revokeOtherSessions } = gateway.sessions;
  const listed = useGatewayValue(gateway, (g) => g.sessions.sessions);
  const current = useGatewayValue(gateway, () => currentSessions(settings));
  const ending = useGatewayValue(gateway, (g) => g.sessions.sessionsEnding);
  const [round, setRound] = useState(0);
  const now = useMinute();
  // Another device may have signed in since the last list, and not every server tells.
  useEffect(() => gateway.sessions.requestSessions(), [gateway]);

  const signedIn = (session: DeviceSession) =>
    `${sessionActivityLabel(session, now)} · ${sessionSignedInLabel(session.createdAt, now)}`;
  const askEnd = (session: DeviceSession) =>
    showAlert(
      `Sign out ${session.label}?`,
      // The sign-in date tells apart two devices of the same name.
      `${signedIn(session)}\n\nIt loses access straight away and any call it’s in ends.`,
      [
        CANCEL,
        {
          text: 'Sign out',
          style: 'destructive',
          onPress: () => void tellFailure(revokeSession(session.id), 'it'),
        },
      ],
    );

  const others = current?.filter((session) => !session.current).length ?? 0;
  const askEndOthers = () =>
    showAlert('Sign out everywhere else?', `${signOutOthersConfirm(others)} ${BOTS_SURVIVE_SIGN_OUT}`, [
      CANCEL,
      {
        text: 'Sign them out',
        style: 'destructive',
        onPress: () => void tellFailure(revokeOtherSessions(), 'them'),
      },
    ]);

  return (
    <SettingsSection>
      {sortSessions(listed ?? []).map((session) => (
        <DeviceRow
          key={session.id}
          session={session}
          sub={[signedIn(session), sessionMediaKeysLabel(session, now)].filter(Boolean).join('\n')}
          ending={ending.has(session.id)}
          onEnd={() => askEnd(session)}
        />
      ))}
      {!current && (
        <Loading
          key={round}
          hasRows={listed !== null}
          onRetry={() => {
            requestSessions();
            setRound(round + 1);
          }}
        />
      )}
      <SettingsAction
        tone="danger"
        label="Sign out everywhere else"
        hint={
          current
            ? others
              ? SIGN_OUT_OTHERS_HINT
              : 'You’re not signed in anywhere else.'
            : 'Available once your devices load.'
        }
        disabled={others === 0}
        busy={ending.size > 1}
        onPress={askEndOthers}
      />
    </SettingsSection>
  );
}

export const devicesPage: SettingsPage = {
  title: 'Signed-in devices',
  words: 'sessions logins sign out revoke',
  // A list from before is renewed a moment later; without it, the line would change each time the settings open, and
  // with each short break of the connection.
  summary: ({ phone: { gateway } }) => devicesSummary(gateway.sessions.sessions),
  contents: [],
  Body: DevicesSection,
};
