// Two ends of a local call have no server between them: what one says reaches the other only when it is handed over.
import { pause, systemClock } from '../../platform/clock';
import type { ProbePeer } from './probePeer';

type Log = (line: string) => void;

export const sleep = (ms: number): Promise<void> => pause(systemClock, ms);

/** Returns false when the time is up first. */
async function until(isDone: () => boolean | Promise<boolean>, everyMs: number, mostMs: number) {
  const end = systemClock.monotonic() + mostMs;
  while (systemClock.monotonic() < end) {
    if (await isDone()) return true;
    await sleep(everyMs);
  }
  return false;
}

const hasOffer = ({ outbox }: ProbePeer) => outbox.some(({ type }) => type === 'offer');

/** Returns whether there was anything to hand over. */
function handOver(from: ProbePeer, to: ProbePeer): boolean {
  const messages = from.outbox.splice(0);
  for (const message of messages) to.handle(message);
  return messages.length > 0;
}

/** Hands messages over until neither end has any more. */
export async function settleAll(a: ProbePeer, b: ProbePeer, log: Log): Promise<boolean> {
  const isQuiet = () => a.outbox.length + b.outbox.length === 0;
  const settled = await until(
    async () => {
      const moved = [handOver(a, b), handOver(b, a)].includes(true);
      await a.idle();
      await b.idle();
      const isStable = [a, b].every(({ pc }) => pc.signalingState === 'stable');
      if (moved || !isQuiet() || !isStable) return false;
      await sleep(200);
      return isQuiet();
    },
    30,
    6000,
  );
  if (!settled) log('settleAll TIMEOUT');
  return settled;
}

export async function waitConnected(a: ProbePeer, b: ProbePeer, log: Log): Promise<boolean> {
  const connected = await until(
    () => {
      if ([a, b].every(({ pc }) => pc.connectionState === 'connected')) return true;
      handOver(a, b);
      handOver(b, a);
      return false;
    },
    50,
    8000,
  );
  if (!connected) log(`waitConnected TIMEOUT (A=${a.pc.connectionState} B=${b.pc.connectionState})`);
  return connected;
}

/** Lets both ends make an offer before either receives one. A, the polite one, receives first. */
export async function crossOffers(a: ProbePeer, b: ProbePeer): Promise<boolean> {
  const crossed = await until(() => hasOffer(a) && hasOffer(b), 20, 5000);
  handOver(b, a);
  await a.idle();
  handOver(a, b);
  await b.idle();
  return crossed;
}

export async function handOverOffer(a: ProbePeer, b: ProbePeer): Promise<void> {
  await b.idle();
  await until(() => hasOffer(b), 20, 3000);
  handOver(b, a);
  await a.idle();
}
