import { expect, test, vi } from 'vitest';
import { createFolder, databaseFiles } from './files';
import { createSecureStore } from './secureStore';

test('values and files are stored again after the browser has closed the database by itself', async () => {
  const opening = vi.spyOn(indexedDB, 'open');
  const name = `closing-${crypto.randomUUID()}`;
  const [store, folder] = [createSecureStore(name), createFolder(() => databaseFiles(name))];
  await store.set('draft', 'Half');
  await folder.write('note', new TextEncoder().encode('Half'));
  for (const { value } of opening.mock.results) {
    value.result.close();
    value.result.dispatchEvent(new Event('close'));
  }
  await store.set('draft', 'Half a word');
  await folder.write('note', new TextEncoder().encode('Half a word'));
  const note = await folder.read('note');
  expect([await store.get('draft'), new TextDecoder().decode(note!)]).toEqual(['Half a word', 'Half a word']);
});
