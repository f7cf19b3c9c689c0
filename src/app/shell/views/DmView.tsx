import { useMemo } from 'react';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { DmScreen } from '../../../ui/messages/talks/DmScreen';
import type { Friend } from '../../../vocabulary/people/people';
import { dmFilesWith } from '../../rootNotices';
import type { SelfViewProps } from '../shellContext';

export function DmView({ shell, selfUserId, friend }: SelfViewProps & { readonly friend: Friend }) {
  const { gateway, files, secret, call, callBusy, go, notices, onForward } = shell;
  const { userId } = friend;
  const presenceLive = useGatewayValue(gateway, (g) => g.presenceLive);
  const dmFiles = useMemo(
    () => (files ? dmFilesWith(userId, files, notices.showNotice) : undefined),
    [files, userId, notices],
  );
  return (
    <DmScreen
      friend={friend}
      selfUserId={selfUserId}
      dm={gateway}
      files={dmFiles}
      onForward={onForward}
      onBack={go.closeThread}
      onCall={call?.startCall}
      onOpenProfile={go.openProfile}
      callBusy={callBusy}
      presenceLive={presenceLive}
      secret={secret ? { started: secret.byPeer.has(userId) } : undefined}
    />
  );
}
