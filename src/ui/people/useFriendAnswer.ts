import type { MobileGateway } from '../../phone/mobileGateway';
import { useGatewayValue } from '../../phone/useGatewayValue';

/** Whether the person has accepted this user's friend request, as long as the server isn't known to have the answer. */
export const useFriendAnswer = (gateway: MobileGateway, userId: string): boolean | undefined =>
  useGatewayValue(
    gateway,
    (g) => g.pendingChanges('friend-respond').find((of) => of.userId === userId)?.accept,
  );
