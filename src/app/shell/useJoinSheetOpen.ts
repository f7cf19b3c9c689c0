import { usePhone } from '../../phone/usePhone';
import { useStore } from '../../state/hooks/useStore';

export function useJoinSheetOpen(): boolean {
  const { links, navigation } = usePhone();
  const asked = useStore(navigation, ({ joining }) => joining);
  const invited = useStore(links, ({ pendingInviteCode }) => pendingInviteCode !== null);
  return asked || invited;
}
