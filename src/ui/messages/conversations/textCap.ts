import type { MobileGateway } from '../../../phone/mobileGateway';
import { MAX_LONG_TEXT_LEN, MAX_TEXT_LEN } from '../../../vocabulary/limits';

/** Most characters that the server accepts in one message. */
export const textCapOf = ({ features }: MobileGateway): number =>
  features.longMessages === true ? MAX_LONG_TEXT_LEN : MAX_TEXT_LEN;
