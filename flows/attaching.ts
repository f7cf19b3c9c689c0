// Steps that attach pictures and files to a message.
import type { Page } from 'playwright-core';
import type { PreparedMedia } from '../src/media/types';
import { button } from './steps';

/** Runs `press`, which opens the system's file picker, and chooses these items there. */
export async function choose(page: Page, press: () => Promise<void>, items: readonly PreparedMedia[]) {
  const [picker] = await Promise.all([page.waitForEvent('filechooser'), press()]);
  const files = items.map(async ({ name, mime, file }) => ({
    name,
    mimeType: mime,
    buffer: Buffer.from(await file.arrayBuffer()),
  }));
  await picker.setFiles(await Promise.all(files));
}

export async function attach(page: Page, way: 'Photos & videos' | 'File', items: readonly PreparedMedia[]) {
  // The button ignores clicks while it is busy with earlier files.
  await button(page, 'Attach a photo or video or a file').and(page.locator('[aria-busy=false]')).click();
  await choose(page, () => page.getByRole('menuitem', { name: way }).click(), items);
  for (const { name } of items) await button(page, `Remove ${name.replace('.png', '.webp')}`).waitFor();
}
