// The screens that the sign-in form doesn't wait for.
import type { ComponentType } from 'react';
import { carryDrafts } from '../account/session/carriedDrafts';
import { useSelfUpdate } from '../account/updates/useSelfUpdate';
import type { Phone } from '../phone/phone';
import { useGatewayValue } from '../phone/useGatewayValue';
import { PhoneContext, usePhone } from '../phone/usePhone';
import { restart } from '../platform/restart';
import { useStore } from '../state/hooks/useStore';
import { Waiting } from '../ui/controls/LateScreen';
import { LockedScreen } from './gates/LockedScreen';
import { PermissionOnboardingScreen } from './gates/Onboarding';
import { UpdateRequiredScreen } from './gates/UpdateRequiredScreen';
import { MainShell } from './shell/MainShell';
import type { TopScreen } from './topScreen';

type LateScreenName = Exclude<TopScreen, 'login'>;

const reloadWithDrafts = () => void carryDrafts().then(restart.now);

function UpdateRequired() {
  const { gateway, session, selfUpdate } = usePhone();
  return (
    <UpdateRequiredScreen
      minVersion={useGatewayValue(gateway, (g) => g.updateRequired?.minVersion)}
      update={useSelfUpdate(selfUpdate)}
      serverUrl={useStore(session, ({ serverUrl }) => serverUrl)}
      onReload={restart.bringsUpdate ? reloadWithDrafts : undefined}
    />
  );
}

const Onboarding = () => <PermissionOnboardingScreen onDone={usePhone().onboarding.complete} />;

const SCREENS: Readonly<Record<LateScreenName, ComponentType>> = {
  'update-required': UpdateRequired,
  waiting: Waiting,
  onboarding: Onboarding,
  shell: MainShell,
  locked: LockedScreen,
};

export function Screens({ phone, shown }: { readonly phone: Phone; readonly shown: LateScreenName }) {
  const Screen = SCREENS[shown];
  return (
    <PhoneContext value={phone}>
      <Screen />
    </PhoneContext>
  );
}
