// Passes on the messages between two devices of one account while one of them links the other to the secret chats.
import { randomBytes } from 'node:crypto';
import { SECRET_PAIR_TICKET_TTL_MS } from '../../src/e2e/limits';
import type { Frame } from '../../src/vocabulary/chat/outbox';
import type { FrameHandlers } from '../concern';
import { text } from '../fields';
import type { Client, Hub } from '../hub';
import { part, type World } from '../world';
import { speaksAs } from './devices';
import { tell, tellAccount } from './dishonesty';
import { lineOf } from './secretRecords';

const WAITING_MS = 120_000;

interface Ticket {
  readonly by: Client;
  readonly until: number;
  redeemedBy?: string;
}

const ticketsIn = part((_: World) => new Map<string, Ticket>());

function sayWaiting(client: Client, until: number, hub: Hub): void {
  const { account, session } = client;
  const { label, platform, id } = session;
  const sdId = lineOf(client).waitsAs;
  const frame = { type: 'secret-device-waiting', fromSession: id, sdId, label, platform, until };
  tellAccount(account.id, frame, hub, client);
}

export function stopWaiting(client: Client, hub: Hub): void {
  if (!lineOf(client).waitsAs) return;
  sayWaiting(client, 0, hub);
  lineOf(client).waitsAs = '';
}

function addressees(from: Client, frame: Frame, hub: Hub): Client[] {
  const [session, sdId] = [text(frame, 'toSession'), text(frame, 'toSdId')];
  const others = hub.clientsOf(from.account.id).filter((client) => client !== from);
  if (session) return others.filter((client) => client.session.id === session);
  if (sdId) return others.filter((client) => [lineOf(client).sdId, lineOf(client).waitsAs].includes(sdId));
  return frame.step === 'offer' ? others.filter((client) => lineOf(client).waitsAs) : [];
}

function redeem(from: Client, id: string, hub: Hub): string | null {
  const ticket = ticketsIn(hub.world).get(id);
  const session = from.session.id;
  if (!ticket || ticket.by.account !== from.account || ticket.until < hub.world.now()) return 'expired';
  if (ticket.by.session.id === session) return 'own-session';
  const conflict = ticket.redeemedBy !== undefined && ticket.redeemedBy !== session;
  const told = {
    type: 'secret-pair-redeemed',
    ticket: id,
    sessionId: session,
    ...(conflict && { conflict }),
  };
  if (ticket.redeemedBy !== session) tell(ticket.by, told, hub);
  ticket.redeemedBy ??= session;
  return conflict ? 'used' : null;
}

export const linkingFrames: FrameHandlers = {
  'secret-provision'(from, frame, hub) {
    const step = text(frame, 'step');
    if (step === 'await') {
      lineOf(from).waitsAs = text(frame, 'sdId');
      sayWaiting(from, hub.world.now() + WAITING_MS, hub);
      return;
    }
    const fromSdId = speaksAs(from);
    const carried = {
      type: 'secret-provision',
      step,
      fromSession: from.session.id,
      ...(fromSdId && { fromSdId }),
      ...(frame.data !== undefined && { data: frame.data }),
    };
    for (const client of addressees(from, frame, hub)) tell(client, carried, hub);
    if (step === 'confirm' || step === 'abort') stopWaiting(from, hub);
  },
  'secret-pair-ticket-req'(from, _frame, hub) {
    if (!speaksAs(from)) return tell(from, { type: 'secret-pair-ticket', refused: 'not-claimed' }, hub);
    const ticket = `p_${randomBytes(16).toString('base64url')}`;
    ticketsIn(hub.world).set(ticket, { by: from, until: hub.world.now() + SECRET_PAIR_TICKET_TTL_MS });
    tell(from, { type: 'secret-pair-ticket', ticket }, hub);
  },
  'secret-pair-redeem'(from, frame, hub) {
    const ticket = text(frame, 'ticket');
    const refused = redeem(from, ticket, hub);
    tell(from, { type: 'secret-pair-redeem-result', ticket, ok: !refused, ...(refused && { refused }) }, hub);
  },
};
