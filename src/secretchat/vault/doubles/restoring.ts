import type { Phone } from './phones';

/** Makes and saves a recovery key; returns the code that the person writes down. */
export async function saveRecoveryKey(phone: Phone): Promise<string> {
  const { userId, vault } = phone;
  const { code } = (await vault.recoveryBegin(userId))!;
  const refused = await phone.publish(await vault.recoverySave(userId));
  if (refused || !(await vault.recoverySaved(userId))) throw new Error(`Not saved: ${refused}`);
  vault.recoveryEnd(userId);
  return code;
}

/** Runs all steps of a restore; returns "ok", or where and why it ended. */
export async function restore(phone: Phone, code: string): Promise<string> {
  const { userId, vault, line } = phone;
  const begun = await vault.restoreBegin(userId, { code }, 'New phone', 'android');
  if (!begun.ok) return begun.reason;
  const { blob, updatedAt } = phone.ask('secret-recovery-req', 'secret-recovery')!;
  const opened = await vault.restoreBlob(userId, blob, updatedAt);
  if (!opened.ok) return opened.reason;
  let step = await vault.restorePage(userId, phone.pageOf(userId, opened.ask));
  while ('ask' in step) step = await vault.restorePage(userId, phone.pageOf(userId, step.ask));
  if (step.verdict?.kind !== 'ok') return step.verdict?.kind ?? 'nothing';
  let keychain = await vault.restoreKeychainStep(userId, { begin: true });
  while ('ask' in keychain)
    keychain = await vault.restoreKeychainStep(userId, { answer: phone.answerKeychain(keychain.ask) });
  const frame = await vault.restorePublish(userId, line);
  if (!frame) return 'declined';
  const refused = await phone.write('secret-recovery-restore', frame);
  if (refused) await vault.restoreRefused(userId, refused);
  return refused ?? 'ok';
}
