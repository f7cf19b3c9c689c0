import { type ReactNode, useEffect, useState } from 'react';
import { StyleSheet } from 'react-native';
import { carryDrafts } from '../account/session/carriedDrafts';
import { useOtaUpdate } from '../account/updates/otaUpdate';
import { useKeyguardGate } from '../calls/keyguardGate';
import { useGatewayValue } from '../phone/useGatewayValue';
import { restart } from '../platform/restart';
import { KeyboardResumeReset } from '../ui/keyboard/resume';
import { AlertHost } from '../ui/overlays/AlertHost';
import { colors } from '../ui/theme';
import { LoginScreen } from './auth/LoginScreen';
import { LateScreen, lateCode, Waiting } from './LateScreen';
import { CallHost, IncomingCallScreen, LockedScreen, ProbeScreen } from './neighbours/calls';
import { PermissionOnboardingScreen, useOnboarding } from './Onboarding';
import { decideOtaApply, otaSafe } from './otaSafe';
import { SideSafeArea } from './SideSafeArea';
import { type TopScreen, topScreen } from './topScreen';
import { UpdateRequiredScreen } from './UpdateRequiredScreen';
import { useFullScreenPrompt, useIncomingRing } from './useIncomingRing';
import { useRootServices } from './useRootServices';

const shell = lateCode(() => import('./shell/MainShell'));

const reloadWithDrafts = () => void carryDrafts().then(restart.now);

export function App() {
  const services = useRootServices();
  const { session, prefs, gateway, call } = services;
  const { phase, self } = session;
  const { done: onboarded, complete } = useOnboarding();
  const [probeOpen, setProbeOpen] = useState(false);

  // After the first screen, which would have to wait for it, and before somebody has signed in.
  useEffect(() => {
    if (phase !== 'checking') void shell.load();
  }, [phase]);

  const updateRequired = gateway.updateRequired !== null;
  const incoming = useGatewayValue(gateway, (g) => g.incomingCall);
  const { ringing, ringer } = useIncomingRing({ phase, updateRequired, incoming, call });
  const inCall = call !== null && call.phase !== 'idle';
  const locked = useKeyguardGate(ringing !== null || ringer.rings || inCall);
  useFullScreenPrompt(phase === 'signed-in' && onboarded === true);

  const surroundings = {
    phase,
    updateRequired,
    onboarded,
    inCall,
    ringing: ringing !== null,
    probeOpen,
    locked,
  };
  useOtaUpdate({
    safeToApply: otaSafe({
      ...surroundings,
      ringerRings: ringer.rings,
      ringerPressed: ringer.pressed !== null,
      placeOpen: Object.values(services.places).some((place) => place !== null),
      linkPending: services.links.linkPending,
    }),
    applyWhileOpen: prefs.otaApplyWhileOpen,
    decide: decideOtaApply,
  });

  const screens: Readonly<Record<TopScreen, () => ReactNode>> = {
    'update-required': () => (
      <UpdateRequiredScreen
        minVersion={gateway.updateRequired?.minVersion}
        update={services.update}
        serverUrl={session.serverUrl}
        onReload={restart.bringsUpdate ? reloadWithDrafts : undefined}
      />
    ),
    waiting: () => <Waiting />,
    login: () => <LoginScreen {...session} />,
    probe: () => ProbeScreen && <ProbeScreen inCall={inCall} onClose={() => setProbeOpen(false)} />,
    'incoming-call': () =>
      IncomingCallScreen &&
      call &&
      ringing && (
        <IncomingCallScreen
          from={ringing.from}
          kind={ringing.kind}
          onAccept={call.acceptIncoming}
          onDecline={call.declineIncoming}
        />
      ),
    'call-host': () => (
      <CallHost
        call={call}
        gateway={gateway}
        self={self}
        speakerByDefault={prefs.speakerByDefault}
        shell={
          onboarded && !locked
            ? (host) => (
                <LateScreen from={shell}>
                  {({ MainShell }) => (
                    <MainShell
                      services={services}
                      host={host}
                      onOpenProbe={ProbeScreen ? () => setProbeOpen(true) : undefined}
                    />
                  )}
                </LateScreen>
              )
            : null
        }
      />
    ),
    onboarding: () => <PermissionOnboardingScreen onDone={complete} />,
    locked: () => <LockedScreen />,
  };
  return (
    <SideSafeArea style={styles.app}>
      <KeyboardResumeReset />
      {screens[topScreen(surroundings)]()}
      <AlertHost />
    </SideSafeArea>
  );
}

const styles = StyleSheet.create({
  app: { flex: 1, backgroundColor: colors.bg },
});
