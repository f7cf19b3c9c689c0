// All screens but the sign-in form, which doesn't wait for their code.
import { type ComponentType, type ReactNode, useMemo } from 'react';
import { useSelfUpdate } from '../account/native/useSelfUpdate';
import type { Phone } from '../phone/phone';
import { useGatewayValue } from '../phone/useGatewayValue';
import { PhoneContext, usePhone } from '../phone/usePhone';
import { device } from '../platform/device';
import { links } from '../platform/links';
import { restart } from '../platform/startup/restart';
import { useStore } from '../state/hooks/useStore';
import { CallLayer } from '../ui/calls/CallLayer';
import { Waiting } from '../ui/controls/LazyScreen';
import { ServerContext } from '../ui/serverContext';
import { httpBase } from '../vocabulary/server';
import { askSignOut } from './askSignOut';
import { LockedScreen } from './gates/LockedScreen';
import { PermissionOnboardingScreen } from './gates/Onboarding';
import { type NewerPage, UpdateRequiredScreen } from './gates/UpdateRequiredScreen';
import { MainShell } from './shell/MainShell';
import type { TopScreen } from './topScreen';

type LazyScreenName = Exclude<TopScreen, 'login'>;

/** Only for the app as a web page: its newest version comes from the server itself. */
function newerPageOf(serverUrl: string, carryDrafts: Phone['carryDrafts']): NewerPage | undefined {
  if (device.appInfo.nativeBuildVersion !== null) return undefined;
  const address = httpBase(serverUrl);
  return restart.bringsUpdateOf(address)
    ? { label: 'Reload', onOpen: () => void carryDrafts().then(restart.withNewest) }
    : { label: 'Open the newer version', onOpen: () => void links.openUrl(address) };
}

function UpdateRequired() {
  const phone = usePhone();
  const { gateway, session, selfUpdate } = phone;
  const serverUrl = useStore(session, (now) => now.serverUrl);
  return (
    <UpdateRequiredScreen
      minVersion={useGatewayValue(gateway, (g) => g.updateRequired?.minVersion)}
      update={useSelfUpdate(selfUpdate)}
      serverUrl={serverUrl}
      newerPage={newerPageOf(serverUrl, phone.carryDrafts)}
      onSignOut={() => void askSignOut(phone)}
    />
  );
}

const Onboarding = () => <PermissionOnboardingScreen onDone={usePhone().onboarding.complete} />;

const SCREENS: Readonly<Record<LazyScreenName, ComponentType>> = {
  'update-required': UpdateRequired,
  waiting: Waiting,
  onboarding: Onboarding,
  shell: MainShell,
  locked: LockedScreen,
};

export function Screens({ phone, shown }: { readonly phone: Phone; readonly shown: LazyScreenName }) {
  const Screen = SCREENS[shown];
  return (
    <OfPhone phone={phone}>
      <Screen />
    </OfPhone>
  );
}

/** Lies over whichever screen is shown. */
export const OverScreens = ({ phone }: { readonly phone: Phone }) => (
  <OfPhone phone={phone}>
    <CallLayer />
  </OfPhone>
);

function OfPhone({ phone, children }: { readonly phone: Phone; readonly children: ReactNode }) {
  const serverUrl = useStore(phone.session, (now) => now.serverUrl);
  const { connections } = phone;
  const { openInvite } = phone.links;
  const server = useMemo(
    () => ({ serverUrl, connections, openInvite }),
    [serverUrl, connections, openInvite],
  );
  return (
    <PhoneContext value={phone}>
      <ServerContext value={server}>{children}</ServerContext>
    </PhoneContext>
  );
}
