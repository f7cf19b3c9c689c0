import { useStore } from '../state/hooks/useStore';
import type { MobileGateway } from './mobileGateway';

/** A value of the account that a component shows; it renders again only when that very value changes. */
export function useGatewayValue<T>(gateway: MobileGateway, select: (gateway: MobileGateway) => T): T {
  return useStore({ get: () => select(gateway), subscribe: gateway.subscribe });
}
