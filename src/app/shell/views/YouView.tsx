import { usePhone } from '../../../phone/usePhone';
import { lazyCode } from '../../../state/lazyCode';
import { LazyScreen } from '../../../ui/controls/LazyScreen';
import { askSignOut } from '../../askSignOut';

export const youScreen = lazyCode(() => import('../../../ui/settings/YouScreen'));

export function YouView() {
  const phone = usePhone();
  return (
    <LazyScreen from={youScreen}>
      {({ YouScreen }) => <YouScreen onSignOut={() => void askSignOut(phone)} />}
    </LazyScreen>
  );
}
