import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'vite';
import { expect, onTestFinished, test } from 'vitest';
import { servedFolder } from './servedFolder';

test('the earlier version stays whole while a newer one is built in its folder, and then goes', async () => {
  const root = mkdtempSync(join(tmpdir(), 'served-app-'));
  onTestFinished(() => rmSync(root, { recursive: true }));
  const page = join(root, 'dist/index.html');
  const scripts = () => (existsSync(page) ? readdirSync(join(root, 'dist/assets')) : []);
  writeFileSync(join(root, 'index.html'), '<script type="module" src="/main.ts"></script>');
  // Some systems put folders of their own everywhere.
  mkdirSync(join(root, 'dist/assets/@thumbs'), { recursive: true });
  const seen: string[][] = [];
  const visitor = { name: 'visitor', generateBundle: () => void seen.push(scripts()) };
  for (const name of ['one', 'two']) {
    writeFileSync(join(root, 'main.ts'), `document.title = '${name}';`);
    await build({ root, configFile: false, logLevel: 'error', plugins: [servedFolder(), visitor] });
    seen.push(scripts());
  }
  const [, one, meanwhile, two] = seen;
  expect(meanwhile).toEqual(one);
  expect(two).toHaveLength(1);
  expect(two).not.toEqual(one);
});

test('a build into a folder outside the project deletes nothing there', async () => {
  const top = mkdtempSync(join(tmpdir(), 'shared-site-'));
  onTestFinished(() => rmSync(top, { recursive: true }));
  const [root, outDir] = [join(top, 'app'), join(top, 'app-site')];
  for (const dir of [root, join(outDir, 'assets')]) mkdirSync(dir, { recursive: true });
  writeFileSync(join(root, 'index.html'), '<script type="module" src="/main.ts"></script>');
  writeFileSync(join(root, 'main.ts'), 'document.title = "one";');
  writeFileSync(join(outDir, 'assets/logo.png'), '');
  await build({ root, configFile: false, logLevel: 'error', build: { outDir }, plugins: [servedFolder()] });
  expect(readdirSync(join(outDir, 'assets'))).toContain('logo.png');
});
