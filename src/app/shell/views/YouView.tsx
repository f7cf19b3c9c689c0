import { usePhone } from '../../../phone/usePhone';
import { lateCode } from '../../../state/lateCode';
import { LateScreen } from '../../../ui/controls/LateScreen';
import { askSignOut } from '../../askSignOut';

export const youScreen = lateCode(() => import('../../../ui/settings/YouScreen'));

export function YouView() {
  const phone = usePhone();
  return (
    <LateScreen from={youScreen}>
      {({ YouScreen }) => <YouScreen onSignOut={() => void askSignOut(phone)} />}
    </LateScreen>
  );
}
