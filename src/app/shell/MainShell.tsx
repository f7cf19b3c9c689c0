import { useEffect, useReducer } from 'react';
import { useGatewayValue } from '../../phone/useGatewayValue';
import { useWaitingForConnection } from '../../state/hooks/useWaitingForConnection';
import { ConnectionWaitContext } from '../../ui/controls/connectionWait';
import type { CallShellProps } from '../neighbours/calls';
import { useSecretChats } from '../neighbours/secretChats';
import type { RootServices } from '../useRootServices';
import { InviteLinks } from './InviteLinks';
import { ShellOverlays, useShellOverlays } from './ShellOverlays';
import type { Shell, ShellViewProps } from './shellContext';
import { type ShellState, type ShellStep, startShell } from './shellView';
import { type OpenThread, useOpenThread } from './useOpenThread';
import { useShellRouting } from './useShellRouting';
import { ChannelView } from './views/ChannelView';
import { DmView } from './views/DmView';
import { GroupView } from './views/GroupView';
import { SearchView } from './views/SearchView';
import { SecretView } from './views/SecretView';
import { TabsView } from './views/TabsView';
import { TimeView } from './views/TimeView';

export interface MainShellProps {
  readonly services: RootServices;
  readonly host: CallShellProps;
  readonly onOpenProbe?: () => void;
}

/** The signed-in app: one view at a time, and what lies over it. */
export function MainShell(props: MainShellProps) {
  const waiting = useWaitingForConnection(props.services.gateway.authed);
  return (
    <ConnectionWaitContext value={waiting}>
      <SignedInShell {...props} />
    </ConnectionWaitContext>
  );
}

const take = (state: ShellState, step: ShellStep): ShellState => step(state);

function SignedInShell({ services, host, onOpenProbe }: MainShellProps) {
  const { session, gateway, call, places } = services;
  const { self } = session;
  const userId = self?.id ?? null;
  const [state, change] = useReducer(take, null, () => startShell(host.place, userId));
  const { tab, homeCommunityId } = state;
  const { onPlace } = host;
  useEffect(() => onPlace({ userId, tab, homeCommunityId }), [onPlace, userId, tab, homeCommunityId]);

  const secret = useSecretChats(gateway);
  const open = useOpenThread(gateway, places, secret !== null);
  useShellRouting({ services, state, open, change });
  const overlays = useShellOverlays(services);
  const shell: Shell = {
    ...services,
    self,
    host,
    secret,
    state,
    change,
    callBusy: call !== null && call.phase !== 'idle',
    openJoinSheet: overlays.openJoinSheet,
    onForward: overlays.onForward,
    onOpenProbe,
  };
  return (
    <InviteLinks services={services}>
      <ShellOverlays shell={shell} overlays={overlays}>
        <CurrentView shell={shell} open={open} />
      </ShellOverlays>
    </InviteLinks>
  );
}

interface CurrentViewProps extends ShellViewProps {
  readonly open: OpenThread;
}

/** The most pressing of what is open; without anything, or before it is known who is signed in, the tabs. */
function CurrentView({ shell, open }: CurrentViewProps) {
  const { self, gateway, state } = shell;
  const timeCommunity = useGatewayValue(gateway, (g) => g.communities.get(state.time?.communityId ?? ''));
  if (!self) return <TabsView shell={shell} />;
  const props = { shell, selfUserId: self.id };
  if (open.secret) return <SecretView {...props} friend={open.secret} />;
  if (open.dm) return <DmView {...props} friend={open.dm} />;
  if (open.group) return <GroupView {...props} group={open.group} />;
  if (open.channel) return <ChannelView {...props} {...open.channel} />;
  if (timeCommunity && state.time) {
    return <TimeView {...props} community={timeCommunity} place={state.time} />;
  }
  return state.searchOpen ? <SearchView {...props} /> : <TabsView shell={shell} />;
}
