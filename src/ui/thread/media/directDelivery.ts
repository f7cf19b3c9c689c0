// Tells the sender of a direct-only message how far its delivery has come.
import type { DirectView } from '../../../media/types';
import { directDeliveryLine } from '../../../vocabulary/files/directTile';

type Delivery = NonNullable<DirectView['delivery']>;

const isDone = ({ delivery = [] }: DirectView): boolean =>
  delivery.length > 0 && delivery.every(({ delivered }) => delivered);

/** Merges the deliveries of all attachments: somebody has the message once every attachment has arrived. */
function joinDeliveries(views: readonly DirectView[]): Delivery | undefined {
  const known = views.flatMap(({ delivery = [] }) => delivery);
  if (known.length === 0) return undefined;
  const has = ({ delivery = [] }: DirectView, userId: string) =>
    delivery.some((one) => one.userId === userId && one.delivered);
  return [...new Set(known.map(({ userId }) => userId))].map((userId) => ({
    userId,
    delivered: views.every((view) => has(view, userId)),
  }));
}

interface DeliverySurroundings {
  readonly nameOf: (userId: string) => string;
  readonly isGroup: boolean;
  /** This device has attachments of the message, which others may only get from here. */
  readonly holdsBytesHere: boolean;
}

export function directMessageLine(
  views: readonly DirectView[],
  { nameOf, isGroup, holdsBytesHere }: DeliverySurroundings,
): string | undefined {
  const delivery = joinDeliveries(views);
  const underWay = views.filter((view) => !isDone(view));
  const { serving, servingEta, sendPausedAt } =
    underWay.find((view) => typeof view.serving === 'number') ??
    underWay.find((view) => typeof view.sendPausedAt === 'number') ??
    {};
  const line = directDeliveryLine(
    delivery,
    nameOf,
    isGroup,
    serving ?? undefined,
    servingEta ?? undefined,
    sendPausedAt ?? undefined,
  );
  if (line === undefined || !holdsBytesHere || !delivery?.some(({ delivered }) => !delivered)) return line;
  const joint = /— paused at \d+%$/.test(line) ? ', ' : ' — ';
  return `${line}${joint}keep Rozerivu open${isGroup ? '' : ' until it’s delivered'}`;
}
