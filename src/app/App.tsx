import { useEffect, useMemo } from 'react';
import type { Session } from '../account/session/session';
import { useAuthSession } from '../account/session/useAuthSession';
import type { Phone } from '../phone/phone';
import { dialogs } from '../platform/screen/dialogs';
import { keepAppOffline } from '../platform/serviceWorker/registration';
import { restart } from '../platform/startup/restart';
import { useLazyCode } from '../state/hooks/useLazyCode';
import { useStore } from '../state/hooks/useStore';
import { type LazyCode, lazyCode } from '../state/lazyCode';
import { LazyScreen, Waiting } from '../ui/controls/LazyScreen';
import { ScreenBoundary } from '../ui/controls/ScreenBoundary';
import { createStyles } from '../ui/createStyles';
import { KeyboardResumeReset } from '../ui/keyboard/native/resume';
import { colors } from '../ui/theme';
import { LoginScreen } from './auth/LoginScreen';
import { SideSafeArea } from './SideSafeArea';
import { lazyScreens } from './thisPhone';
import { topScreenOf } from './topScreen';

const lazyAlerts = lazyCode(() => import('../ui/overlays/AlertHost'));

interface AppProps {
  readonly session: Session;
  readonly phone: LazyCode<Phone>;
}

export function App({ session, phone: lazyPhone }: AppProps) {
  const { code: phone } = useStore(lazyPhone);
  const top = useMemo(() => topScreenOf(session, phone), [session, phone]);
  const screen = useStore(top);
  const sessionKnown = useStore(session, ({ phase }) => phase !== 'checking');

  // Loaded after the first screen, so as not to delay it, and while somebody still signs in.
  useEffect(() => {
    if (!sessionKnown) return;
    const needed = Promise.all([lazyPhone.load(), lazyScreens.load()]);
    // On a slow line, people would otherwise wait for scripts that they don't need yet.
    void needed.then(lazyAlerts.load).then(keepAppOffline);
  }, [sessionKnown, lazyPhone]);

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
        <LazyScreen from={lazyPhone}>
          {(ready) => (
            <LazyScreen from={lazyScreens}>
              {({ Screens, OverScreens }) => (
                <>
                  <ScreenBoundary key={screen} leave={{ label: 'Start again', onPress: restart.now }}>
                    <Screens phone={ready} shown={screen} />
                  </ScreenBoundary>
                  <OverScreens phone={ready} />
                </>
              )}
            </LazyScreen>
          )}
        </LazyScreen>
      )}
      <Alerts />
    </SideSafeArea>
  );
}

/** A dialog waits until the code that shows it is loaded. */
function Alerts() {
  const code = useLazyCode(lazyAlerts, useStore(dialogs) !== null);
  return code && <code.AlertHost />;
}

const SignIn = ({ session }: Pick<AppProps, 'session'>) => <LoginScreen {...useAuthSession(session)} />;

const styles = createStyles({
  app: { flex: 1, backgroundColor: colors.bg },
});
