// Draws the picture at the top of the README: run `npm start`, and `npx tsx scripts/drawScreens.ts` beside it.
import { writeFileSync } from 'node:fs';
import { resolve } from 'node:path';
import { chromium, type Page } from 'playwright-core';
import { shown, signIn } from '../flows/flow';
import { open, openCompany, pictures, tab } from '../flows/steps';
import { findChromium } from './chromium';

const PICTURE = resolve(import.meta.dirname, 'screens.webp');
const ADDRESS = `http://localhost:${process.env.PORT ?? 8080}`;
const SIZE = { width: 412, height: 760 };
const GAP = 24;

const browser = await chromium.launch({ executablePath: findChromium() });

async function signedIn(name: string): Promise<Page> {
  const context = await browser.newContext({
    viewport: SIZE,
    isMobile: true,
    hasTouch: true,
    locale: 'en-GB',
  });
  const page = await context.newPage();
  await page.goto(ADDRESS);
  await signIn(page, `${name}@example.org`);
  await page.getByRole('button', { name: 'Continue' }).click();
  await page.getByRole('tablist').waitFor();
  return page;
}

// Ada's friends are there, too.
await Promise.all(['ben', 'cleo'].map(signedIn));
const ada = await signedIn('ada');
const screens: string[] = [];
const take = async () => screens.push((await ada.screenshot()).toString('base64'));

await tab(ada, 'Messages').click();
await shown(ada, 'Weekend hike').waitFor();
await take();
await open(ada, 'Ben');
await pictures(ada).waitFor();
await take();
await ada.goBack();
await openCompany(ada, 'My time');
await ada.waitForLoadState('networkidle');
await take();

const drawing = await browser.newPage();
const joined = await drawing.evaluate(
  async ({ screens, width, height, gap }) => {
    const canvas = new OffscreenCanvas(screens.length * (width + gap) - gap, height);
    const context = canvas.getContext('2d')!;
    for (const i of screens.keys()) context.roundRect(i * (width + gap), 0, width, height, gap);
    context.clip();
    for (const [i, screen] of screens.entries()) {
      const picture = new Image();
      picture.src = `data:image/png;base64,${screen}`;
      await picture.decode();
      context.drawImage(picture, i * (width + gap), 0);
    }
    const blob = await canvas.convertToBlob({ type: 'image/webp', quality: 0.8 });
    return [...new Uint8Array(await blob.arrayBuffer())];
  },
  { screens, ...SIZE, gap: GAP },
);
writeFileSync(PICTURE, Buffer.from(joined));
await browser.close();
