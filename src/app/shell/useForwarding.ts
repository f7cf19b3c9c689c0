import { useState } from 'react';
import type { MobileGateway } from '../../phone/mobileGateway';
import { droppedAttachmentsLabel, type ForwardDestination } from '../../ui/thread/forward/forwarding';
import { usePhoneForwardSend } from '../../ui/thread/forward/usePhoneForwardSend';
import type { ForwardSubject } from '../../ui/thread/threadTypes';
import type { SendExtras } from '../../vocabulary/chat/messages';
import { forwardOutAllowed } from '../neighbours/secretChats';

type ForwardGateway = Pick<
  MobileGateway,
  'friends' | 'communities' | 'sendDm' | 'sendGroupMessage' | 'sendChannelMessage'
>;

interface ForwardTarget {
  readonly gateway: ForwardGateway;
  readonly subject: ForwardSubject;
  readonly destination: ForwardDestination;
  readonly extras: SendExtras;
}

/** Sends the message on; gives what is to be told when its channel is gone. */
export function postForward({ gateway, subject, destination, extras }: ForwardTarget): string | null {
  const { kind, id, communityId = '' } = destination;
  // A message out of a secret chat leaves no trace of where it comes from.
  const fields = subject.plain ? undefined : extras;
  if (kind === 'dm') gateway.sendDm(id, subject.body, fields);
  else if (kind === 'group') gateway.sendGroupMessage(id, subject.body, fields);
  else if (gateway.communities.get(communityId)?.channels.some((channel) => channel.id === id)) {
    gateway.sendChannelMessage(communityId, id, subject.body, fields);
  } else return "Couldn't forward — that channel is no longer available";
  return null;
}

/** The message on its way to another conversation, from the choice of the person to the notice that it went. */
export function useForwarding(
  gateway: MobileGateway,
  forwardingOn: boolean,
  showNotice: (text: string) => void,
) {
  const [chosen, setSubject] = useState<ForwardSubject | null>(null);
  const subject = chosen?.plain || forwardingOn ? chosen : null;
  const close = () => setSubject(null);
  const { state, send, retry, sendWithout } = usePhoneForwardSend({
    subject,
    carryMedia: null,
    post(destination, extras) {
      if (!subject) return false;
      const { plain, senderId, authorName } = subject;
      if (plain && !forwardOutAllowed(gateway, senderId)) {
        const name = gateway.friends.find((friend) => friend.userId === senderId)?.displayName ?? authorName;
        showNotice(`${name} doesn’t allow forwarding out.`);
        close();
        return false;
      }
      const problem = postForward({ gateway, subject, destination, extras });
      if (problem) showNotice(problem);
      return problem === null;
    },
    onSent({ name }, leftBehind) {
      showNotice(
        leftBehind > 0
          ? `Forwarded to ${name} — ${droppedAttachmentsLabel(leftBehind)}`
          : `Forwarded to ${name}`,
      );
      close();
    },
  });
  return { subject, setSubject, close, sending: state, send, retry, sendWithout };
}

export type Forwarding = ReturnType<typeof useForwarding>;
