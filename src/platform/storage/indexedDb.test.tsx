import { expect, test } from 'vitest';
import { cdp } from 'vitest/browser';
import { createFolder, databaseFiles, privateFiles } from './files';
import { createSecureStore } from './secureStore';

/** Has the browser delete what is stored, as when the disk runs full, which also closes the databases. */
const tidyUp = (storageTypes: string) =>
  (cdp() as unknown as { send(method: string, params: object): Promise<void> }).send(
    'Storage.clearDataForOrigin',
    { origin: location.origin, storageTypes },
  );

test('values and files can be stored after the browser has tidied up, and while it closes the database', async () => {
  const name = `tidied-${crypto.randomUUID()}`;
  const store = createSecureStore(name);
  const folders = [databaseFiles, privateFiles].map((backend) => createFolder(() => backend(name)));
  const write = (text: string) =>
    Promise.all([
      store.set('draft', text),
      ...folders.map((folder) => folder.write('note', new Blob([text]))),
    ]);
  await write('Half');
  const writing = write('a word '.repeat(100_000));
  await tidyUp('indexeddb');
  await writing;
  await tidyUp('indexeddb,file_systems');
  await write('Half a word');
  const notes = folders.map(async (folder) => (await folder.blob('note'))?.text());
  expect(await Promise.all([store.get('draft'), ...notes])).toEqual(Array(3).fill('Half a word'));
});
