import { useEffect, useMemo } from 'react';
import type { Session } from '../account/session/session';
import { useAuthSession } from '../account/session/useAuthSession';
import type { Phone } from '../phone/phone';
import { keepAppOffline } from '../platform/appWorker';
import { dialogs } from '../platform/dialogs';
import { restart } from '../platform/restart';
import { useLateCode } from '../state/hooks/useLateCode';
import { useStore } from '../state/hooks/useStore';
import { type LateCode, lateCode } from '../state/lateCode';
import { LateScreen, Waiting } from '../ui/controls/LateScreen';
import { ScreenBoundary } from '../ui/controls/ScreenBoundary';
import { createStyles } from '../ui/createStyles';
import { KeyboardResumeReset } from '../ui/keyboard/resume';
import { colors } from '../ui/theme';
import { LoginScreen } from './auth/LoginScreen';
import { SideSafeArea } from './SideSafeArea';
import { lateScreens } from './thisPhone';
import { topScreenOf } from './topScreen';

const lateAlerts = lateCode(() => import('../ui/overlays/AlertHost'));

interface AppProps {
  readonly session: Session;
  readonly phone: LateCode<Phone>;
}

export function App({ session, phone: latePhone }: AppProps) {
  const { code: phone } = useStore(latePhone);
  const top = useMemo(() => topScreenOf(session, phone), [session, phone]);
  const screen = useStore(top);
  const sessionKnown = useStore(session, ({ phase }) => phase !== 'checking');

  // Loaded after the first screen, so as not to delay it, and while somebody still signs in.
  useEffect(() => {
    if (!sessionKnown) return;
    const needed = Promise.all([latePhone.load(), lateScreens.load()]);
    // On a slow line, people would otherwise wait for scripts that they don't need yet.
    void needed.then(lateAlerts.load).then(keepAppOffline);
  }, [sessionKnown, latePhone]);

  return (
    <SideSafeArea style={styles.app}>
      <KeyboardResumeReset />
      {screen === 'login' && (
        <ScreenBoundary>
          <SignIn session={session} />
        </ScreenBoundary>
      )}
      {screen !== 'login' && !sessionKnown && <Waiting />}
      {screen !== 'login' && sessionKnown && (
        <LateScreen from={latePhone}>
          {(ready) => (
            <LateScreen from={lateScreens}>
              {({ Screens, OverScreens }) => (
                <>
                  <ScreenBoundary key={screen} leave={{ label: 'Start again', onPress: restart.now }}>
                    <Screens phone={ready} shown={screen} />
                  </ScreenBoundary>
                  <OverScreens phone={ready} />
                </>
              )}
            </LateScreen>
          )}
        </LateScreen>
      )}
      <Alerts />
    </SideSafeArea>
  );
}

/** A dialog waits until the code that shows it is loaded. */
function Alerts() {
  const code = useLateCode(lateAlerts, useStore(dialogs) !== null);
  return code && <code.AlertHost />;
}

const SignIn = ({ session }: Pick<AppProps, 'session'>) => <LoginScreen {...useAuthSession(session)} />;

const styles = createStyles({
  app: { flex: 1, backgroundColor: colors.bg },
});
