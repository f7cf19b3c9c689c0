import { useEffect } from 'react';
import type { MobileGateway } from '../../phone/mobileGateway';
import { useGatewayValue } from '../../phone/useGatewayValue';
import { AddFriendCard } from './AddFriendCard';
import { useAddFriendFeedback } from './addFriendFeedback';
import { isIdentityError } from './friendTexts';

interface FriendLinkSheetProps {
  readonly gateway: MobileGateway;
  /** The link's handle. */
  readonly handle: string;
  readonly selfHandle: string | null;
  readonly onClose: () => void;
}

/** The card for adding a friend, filled in from a friend link. Has to be mounted anew for each link. */
export function FriendLinkSheet({ gateway, handle, selfHandle, onClose }: FriendLinkSheetProps) {
  const online = useGatewayValue(gateway, (g) => g.authed);
  const error = useGatewayValue(gateway, (g) => g.people.friendError);
  const { landed, submit } = useAddFriendFeedback(gateway);
  useEffect(() => {
    // Errors about the person's own name are shown on another screen, so they stay.
    const forget = () => {
      if (gateway.people.friendError && !isIdentityError(gateway.people.friendError))
        gateway.people.clearFriendError();
    };
    forget();
    return forget;
  }, [gateway]);
  return (
    <AddFriendCard
      selfHandle={selfHandle}
      showOwnHandle={false}
      initialDraft={handle}
      autoFocus={false}
      online={online}
      error={error}
      landed={landed}
      onSubmit={submit}
      onClearError={gateway.people.clearFriendError}
      onClose={onClose}
    />
  );
}
