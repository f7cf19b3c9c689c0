import { useStore } from '../state/hooks/useStore';
import type { MobileGateway } from './mobileGateway';

/** What a screen shows of the account; it draws again only when that very value changes. */
export function useGatewayValue<T>(gateway: MobileGateway, select: (gateway: MobileGateway) => T): T {
  return useStore({ get: () => select(gateway), subscribe: gateway.subscribe });
}
