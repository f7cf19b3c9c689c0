import type { MobileGateway } from '../../../phone/mobileGateway';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { MAX_LONG_TEXT_LEN, MAX_TEXT_LEN } from '../../../vocabulary/limits';
import type { ThreadScreenProps } from '../../thread/threadTypes';

interface ThreadFeatures extends Required<Pick<ThreadScreenProps, 'longText' | 'textCap'>> {
  /** Whether messages outside the loaded window can be reached. */
  readonly canJump: boolean;
}

/** What the server lets every kind of conversation do. */
export function useThreadFeatures(gateway: MobileGateway): ThreadFeatures {
  const { jumpToMessage, longMessages } = useGatewayValue(gateway, (g) => g.features);
  return {
    canJump: jumpToMessage === true,
    textCap: longMessages === true ? MAX_LONG_TEXT_LEN : MAX_TEXT_LEN,
    longText: useGatewayValue(gateway, (g) => g.longText),
  };
}
