import { describe, expect, test, vi } from 'vitest';
import { createFolder, databaseFiles, type FileBackend, files, isDiskFull, privateFiles } from './files';

const bytes = (text: string) => new TextEncoder().encode(text);
const text = (data: Uint8Array | null) => data && new TextDecoder().decode(data);

const backends: [string, (folder: string) => Promise<FileBackend>][] = [
  ['the private file system', privateFiles],
  ['the database', databaseFiles],
];

describe.each(backends)('files in %s', (_, backend) => {
  const place = () => `test-${crypto.randomUUID()}`;

  test('are found again, with their sizes, after a restart', async () => {
    const where = place();
    const folder = createFolder(() => backend(where));
    await folder.write('media/own/é 1%.webp', bytes('picture'));
    await folder.write('notes', bytes('older and longer'));
    await folder.write('notes', new Blob(['newer']));
    await folder.write('gone', bytes('x'));
    await folder.delete('gone');
    await folder.move('notes', 'media/notes');

    const again = createFolder(() => backend(where));
    await again.ready;
    expect(again.names().sort()).toEqual(['media/notes', 'media/own/é 1%.webp']);
    expect(again.names('media/own/')).toEqual(['media/own/é 1%.webp']);
    expect(again.stat('media/notes')?.size).toBe(5);
    expect(text(await again.read('media/notes'))).toBe('newer');
    expect(await again.read('notes')).toBeNull();
  });

  test('appear whole or not at all', async () => {
    const where = place();
    const folder = createFolder(() => backend(where));
    await folder.write('kept', bytes('before'));
    for (const name of ['kept', 'fresh']) {
      const writer = await folder.openWriter(name);
      await writer.write(bytes('half of'));
    }
    // The page is gone before the writers closed.
    const again = createFolder(() => backend(where));
    await again.ready;
    expect(again.names()).toEqual(['kept']);
    expect(text(await again.read('kept'))).toBe('before');
  });

  test('are written piece by piece', async () => {
    const folder = createFolder(() => backend(place()));
    const writer = await folder.openWriter('part');
    await writer.write(bytes('one '));
    await writer.write(bytes('two '));
    await writer.write(bytes('three'));
    await writer.close();
    expect(text(await folder.read('part'))).toBe('one two three');
    expect(folder.stat('part')?.size).toBe(13);
  });

  test('are gone once they are deleted, also while they are written anew', async () => {
    const folder = createFolder(() => backend(place()));
    // Again and again: the browser may hold a file for a moment after a write was given up.
    for (let i = 0; i < 20; i++) {
      await folder.write('part', bytes('older'));
      const late = await folder.openWriter('part');
      await folder.delete('part');
      await expect(late.close()).rejects.toThrow();
      expect([folder.stat('part'), await folder.read('part')]).toEqual([null, null]);
    }
  });

  test('are known to be gone once the browser has deleted them', async () => {
    const where = place();
    const folder = createFolder(() => backend(where));
    for (const name of ['a', 'b']) {
      await folder.write(name, bytes('x'));
      await (await backend(where)).delete(name);
    }
    // The first attempt to delete such a file fails in a private window.
    const remove = vi.spyOn(FileSystemDirectoryHandle.prototype, 'removeEntry');
    remove.mockRejectedValueOnce(new DOMException('', 'InvalidStateError'));
    await folder.delete('b');
    remove.mockRestore();
    expect(folder.names()).toEqual(['a']);
    expect(await folder.blob('a')).toBeNull();
    expect(folder.stat('a')).toBeNull();
    await folder.write('a', bytes('anew'));
    expect(text(await folder.read('a'))).toBe('anew');
  });

  test('replace one another when moved', async () => {
    const folder = createFolder(() => backend(place()));
    await folder.write('a', bytes('a'));
    await folder.write('b', bytes('b'));
    await folder.move('a', 'b');
    expect(folder.names()).toEqual(['b']);
    expect(text(await folder.read('b'))).toBe('a');
    await expect(folder.move('a', 'b')).rejects.toThrow();
  });
});

test('files are stored where the browser refuses to move them, as Chrome on Android did', async () => {
  const name = `unmoved-${crypto.randomUUID()}`;
  const refusal = new DOMException('Not allowed', 'NotAllowedError');
  const handle = FileSystemFileHandle.prototype as unknown as { move(): Promise<void> };
  const move = vi.spyOn(handle, 'move').mockRejectedValue(refusal);
  const folder = createFolder(() => privateFiles(name));
  await folder.write('notes', bytes('older and longer'));
  await folder.write('notes', bytes('newer'));
  await folder.move('notes', 'kept');

  // Another tab clears away the unfinished file just after it was copied.
  const remove = vi.spyOn(FileSystemDirectoryHandle.prototype, 'removeEntry');
  remove.mockRejectedValueOnce(new DOMException('', 'NotFoundError'));
  await folder.write('sent', bytes('x'));
  await folder.delete('sent');

  // The disk is full by the time of the copy.
  const write = vi.spyOn(FileSystemWritableFileStream.prototype, 'write');
  write.mockResolvedValueOnce().mockRejectedValueOnce(new DOMException('', 'QuotaExceededError'));
  await expect(folder.write('half', bytes('x'))).rejects.toThrow();

  for (const mock of [move, remove, write]) mock.mockRestore();
  const again = createFolder(() => privateFiles(name));
  await again.ready;
  expect(again.names()).toEqual(['kept']);
  expect(text(await again.read('kept'))).toBe('newer');
});

test('files can be written again after the browser has deleted their whole folder', async () => {
  const name = `deleted-${crypto.randomUUID()}`;
  const folder = createFolder(() => privateFiles(name));
  await folder.write('a', bytes('before'));
  await (await navigator.storage.getDirectory()).removeEntry(name, { recursive: true });
  await folder.write('b', bytes('after'));
  expect(await folder.read('b')).toEqual(bytes('after'));
});

test('files stay in one place when the private file system fails for a moment at the start', async () => {
  const directory = vi.spyOn(navigator.storage, 'getDirectory');
  directory.mockRejectedValueOnce(new DOMException('', 'InvalidStateError'));
  await files.documents.write('notes', bytes('kept'));
  directory.mockRestore();
  const again = createFolder(() => privateFiles('documents'));
  await again.ready;
  expect(text(await again.read('notes'))).toBe('kept');
});

test('a full disk is known for one also when the browser just stops reading', async () => {
  const write = vi.spyOn(FileSystemWritableFileStream.prototype, 'write');
  write.mockRejectedValueOnce(new DOMException('Failed to write data to data pipe', 'AbortError'));
  const folder = createFolder(() => privateFiles(`full-${crypto.randomUUID()}`));
  expect(await folder.write('a', bytes('too much')).catch(isDiskFull)).toBe(true);
  write.mockRestore();
  await folder.write('a', bytes('less'));
  expect(text(await folder.read('a'))).toBe('less');
});

test('the database holds files also where the browser stores no blobs in it, as in a private window of Safari', async () => {
  const { put } = IDBObjectStore.prototype;
  const putting = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(function (
    this: IDBObjectStore,
    value,
    key,
  ) {
    if (value.blob instanceof Blob) throw new DOMException('No blobs here', 'UnknownError');
    return put.call(this, value, key);
  });
  const where = `test-${crypto.randomUUID()}`;
  await createFolder(() => databaseFiles(where)).write('notes', new Blob(['some']));
  putting.mockRestore();
  const again = createFolder(() => databaseFiles(where));
  await again.ready;
  expect(again.stat('notes')?.size).toBe(4);
  expect(text(await again.read('notes'))).toBe('some');
});
