import { expect, test } from 'vitest';
import { renderHook } from 'vitest-browser-react';
import { sampleConversation, sampleMessage, sampleMessages } from '../doubles/sampleThread';
import { useSpokenNews } from './useSpokenNews';

test('each message from others is announced once, and no other change of the history is', async () => {
  const conversation = sampleConversation({
    history: { isLoaded: false },
    people: { blockedIds: new Set(['ivo']) },
  });
  await renderHook(() => useSpokenNews(conversation));
  const show = (messages: ReturnType<typeof sampleMessages>, hasMoreNewer = false) =>
    conversation.set({ history: { isLoaded: true, messages, hasMoreNewer } });
  const from = (i: number, fromUserId: string, body: string) => sampleMessage(i, { fromUserId, body });
  const loaded = sampleMessages(0, 5);
  const first = [...loaded, from(5, 'noor', 'Are you there?')];
  const second = [...first, from(6, 'me', 'Yes'), from(7, 'ivo', 'Blocked')];

  show(loaded);
  show(first);
  conversation.set({ people: { typingNames: ['Noor'] } });
  show(first.with(-1, from(5, 'noor', 'Are you here?')));
  show(second.slice(0, -1));
  show(second);
  show(loaded);
  show(sampleMessages(0, 3), true);
  show(second);
  const sealed = sampleMessage(8, { fromUserId: '', body: 'Opening…', sealed: { unopened: 'muted' } });
  show([...second, sealed]);
  show([...second, from(8, 'noor', 'See you')]);

  const said = () => [...document.querySelectorAll('[aria-live] > *')].map((line) => line.textContent);
  await expect.poll(said).toEqual(['Noor: Are you there?', 'Noor: See you']);
});
