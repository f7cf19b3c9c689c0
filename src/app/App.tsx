import { StyleSheet } from 'react-native';
import { useAuthSession } from '../account/useAuthSession';
import { useMobileGateway } from '../account/useMobileGateway';
import { AlertHost } from '../ui/AlertHost';
import { KeyboardResumeReset } from '../ui/keyboard/resume';
import { colors } from '../ui/theme';
import { LoginScreen } from './auth/LoginScreen';
import { LateScreen, lateCode, Waiting } from './LateScreen';
import { PermissionOnboardingScreen, useOnboarding } from './Onboarding';
import { SideSafeArea } from './SideSafeArea';

const shell = lateCode(() => import('./MainShell'));
// Beside the first screen, so that it is there when somebody has signed in.
void shell.load();

export function App() {
  const session = useAuthSession();
  const { phase, serverUrl, authEpoch, getSessionToken, storeRotatedToken } = session;
  const gateway = useMobileGateway({
    // Nobody is connected before it is known to whom.
    serverUrl: phase === 'checking' ? null : serverUrl,
    authEpoch,
    getSessionToken,
    storeRotatedToken,
    onAuth: session.onGatewayAuth,
  });
  const onboarding = useOnboarding();

  const topScreen = () => {
    if (phase === 'signed-out') return <LoginScreen {...session} />;
    if (phase === 'checking' || onboarding.done === null) return <Waiting />;
    if (!onboarding.done) return <PermissionOnboardingScreen onDone={onboarding.complete} />;
    return (
      <LateScreen from={shell}>
        {({ MainShell }) => <MainShell self={session.self} gateway={gateway} onLogout={session.logout} />}
      </LateScreen>
    );
  };

  return (
    <SideSafeArea style={styles.app}>
      <KeyboardResumeReset />
      {topScreen()}
      <AlertHost />
    </SideSafeArea>
  );
}

const styles = StyleSheet.create({
  app: { flex: 1, backgroundColor: colors.bg },
});
