import type { Phone } from './phones';

/** Runs all steps by which the second phone joins; returns the refusal of the last one, or null. */
export async function letIn(approver: Phone, newcomer: Phone, label = 'Tablet'): Promise<string | null> {
  const { userId } = approver;
  const from = approver.line.sessionId;
  const { code } = await newcomer.vault.joinBegin(userId, label, 'android');
  const begun = await approver.vault.approveBegin(userId, { kind: 'code', code });
  if (!('offer' in begun)) throw new Error('No offer.');
  const answer = await newcomer.vault.joinOffer(from, begun.offer);
  return finishLetIn(approver, newcomer, answer!.hello);
}

/** Runs the steps after the newcomer's hello, which are the same for all ways of joining. */
export async function finishLetIn(approver: Phone, newcomer: Phone, said: string): Promise<string | null> {
  const [from, to] = [approver.line.sessionId, newcomer.line.sessionId];
  const hello = await approver.vault.approveHello(to, said);
  if (hello.kind !== 'ok') return hello.kind;
  const keys = await approver.vault.approveConsent();
  if (!keys) return 'declined';
  const joined = await newcomer.vault.joinKey(from, keys.key);
  if (!joined) return 'not joined';
  const refused = await approver.publish(await approver.vault.approveFinish(to, joined.confirm));
  await newcomer.sync();
  return refused;
}
