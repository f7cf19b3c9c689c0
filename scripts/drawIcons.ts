// Draws the app's icons into public/icons: run `npx tsx scripts/drawIcons.ts` after a change.
import { writeFileSync } from 'node:fs';
import { resolve } from 'node:path';
import { chromium } from 'playwright-core';
import { findChromium } from './chromium';

const DIR = resolve(import.meta.dirname, '../public/icons');

const BUBBLE =
  'M256 92c-88 0-156 64-156 148 0 46 20 86 53 113l-13 61c-2 10 8 18 17 13l66-34c11 2 22 3 33 3 88 0 156-70 156-156S344 92 256 92Z';
const LETTER = 'M211 318V174h54a43 43 0 0 1 0 86h-54m50 0 45 58';

const letter = (colour: string) =>
  `<path d="${LETTER}" fill="none" stroke="${colour}" stroke-width="38" stroke-linecap="round" stroke-linejoin="round"/>`;
const svg = (viewBox: string, content: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="${viewBox}"><title>Rozerivu</title>${content}</svg>\n`;

const tile = (corner: number, scale: number) =>
  svg(
    '0 0 512 512',
    `<linearGradient id="g" x2="0" y2="1"><stop stop-color="#7b69ff"/><stop offset="1" stop-color="#5440d8"/></linearGradient>` +
      `<rect width="512" height="512" rx="${corner}" fill="url(#g)"/>` +
      `<g transform="translate(256 256) scale(${scale}) translate(-256 -258)"><path d="${BUBBLE}" fill="#fff"/>${letter('#5440d8')}</g>`,
  );

const icon = tile(116, 1);
/** For systems that cut icons to a shape of their own. */
const maskable = tile(0, 0.84);
/** The mark of a notification: the system uses only its shape, and fills it with a colour of its own. */
const badge = svg(
  '88 92 336 336',
  `<mask id="m"><path d="${BUBBLE}" fill="#fff"/>${letter('#000')}</mask><rect width="512" height="512" fill="#fff" mask="url(#m)"/>`,
);

writeFileSync(resolve(DIR, 'icon.svg'), icon);

const browser = await chromium.launch({ executablePath: findChromium() });
const page = await browser.newPage();
for (const [name, size, content] of [
  ['icon', 192, icon],
  ['icon', 512, icon],
  ['maskable', 512, maskable],
  ['badge', 96, badge],
] as const) {
  await page.setViewportSize({ width: size, height: size });
  await page.setContent(`<style>body { margin: 0 } svg { display: block }</style>${content}`);
  await page.screenshot({ path: resolve(DIR, `${name}-${size}.png`), omitBackground: true });
}
await browser.close();
