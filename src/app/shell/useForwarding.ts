import { mediaOffers } from '../../media/client/offers';
import type { MobileGateway } from '../../phone/mobileGateway';
import { useGatewayValue } from '../../phone/useGatewayValue';
import { usePhone } from '../../phone/usePhone';
import { useStore } from '../../state/hooks/useStore';
import {
  droppedAttachmentsLabel,
  type ForwardDestination,
  type ForwardSubject,
} from '../../ui/thread/forward/forwarding';
import { usePhoneForwardSend } from '../../ui/thread/forward/usePhoneForwardSend';
import type { SendExtras } from '../../vocabulary/chat/messages';
import type { ChatPlace } from '../../vocabulary/chat/places';
import { useOverShell } from './overShell';

type ForwardGateway = Pick<MobileGateway, 'communities' | 'chat'>;

interface ForwardTarget {
  readonly gateway: ForwardGateway;
  readonly subject: ForwardSubject;
  readonly destination: ForwardDestination;
  readonly extras: SendExtras;
}

const holdsChannel = (
  { communities }: ForwardGateway,
  { communityId, id }: ChatPlace & { kind: 'channel' },
) => communities.all.get(communityId)?.channels.some((channel) => channel.id === id) ?? false;

/** Forwards the message; returns an error text if it may not be forwarded or the channel is gone. */
export function postForward({ gateway, subject, destination, extras }: ForwardTarget): string | null {
  const { place } = destination;
  const refusal = subject.refusal?.();
  if (refusal) return refusal;
  // A message from a secret chat is forwarded without its origin.
  const fields = subject.plain ? undefined : extras;
  if (place.kind === 'channel' && !holdsChannel(gateway, place))
    return "Couldn't forward — that channel is no longer available";
  gateway.chat(place).send(subject.body, fields);
  return null;
}

/** Opens the sheet for forwarding a message; undefined if the server doesn't support forwarding. */
export function useOnForward(): ((subject: ForwardSubject) => void) | undefined {
  const { forwarded } = useOverShell();
  const offered = useGatewayValue(usePhone().gateway, (g) => g.features.forwarding === true);
  return offered ? forwarded.set : undefined;
}

/** Forwarding a message, from the choice of a conversation to the notice that it was sent. */
export function useForwarding() {
  const { gateway, media } = usePhone();
  const { forwarded, notices } = useOverShell();
  const carriesMedia = useGatewayValue(gateway, ({ features }) => mediaOffers(features).forwardCarries);
  const chosen = useStore(forwarded);
  const canForward = useOnForward() !== undefined;
  // A plain text is sent like any other message, which every server supports.
  const subject = canForward || chosen?.plain ? chosen : null;
  const close = () => forwarded.set(null);
  const sending = usePhoneForwardSend({
    subject,
    carryMedia: carriesMedia ? media.sending.carryMedia : null,
    post(destination, extras) {
      const problem = subject && postForward({ gateway, subject, destination, extras });
      if (problem) notices.showNotice(problem);
      // The message may not be forwarded to any other conversation either.
      if (subject?.refusal?.()) close();
      return problem === null;
    },
    onSent({ name }, leftBehind) {
      const text = gateway.authed
        ? `Forwarded to ${name}`
        : `Will be forwarded to ${name} once Rozerivu is back online`;
      notices.showNotice(leftBehind > 0 ? `${text} — ${droppedAttachmentsLabel(leftBehind)}` : text);
      close();
    },
  });
  return {
    ...sending,
    subject,
    carriesMedia,
    close() {
      if (sending.state.kind === 'busy') notices.showNotice("The message wasn't forwarded.");
      close();
    },
  };
}
