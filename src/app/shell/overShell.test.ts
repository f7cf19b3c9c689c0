import { expect, test } from 'vitest';
import { noticeToShow } from './overShell';

test('the newer notice shows, and the other one again when it has gone', () => {
  const notice = (text: string | null, raisedAt: number) => ({ notice: text, raisedAt });
  expect([
    noticeToShow(notice('Forwarded', 2), notice('New message', 1)),
    noticeToShow(notice('Forwarded', 2), notice('New message', 3)),
    noticeToShow(notice(null, 2), notice('New message', 1)),
    noticeToShow(notice('Forwarded', 2), notice(null, 3)),
  ]).toEqual(['Forwarded', 'New message', 'New message', 'Forwarded']);
});
