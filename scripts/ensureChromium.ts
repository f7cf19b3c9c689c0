import { spawnSync } from 'node:child_process';
import { findChromium } from './chromium';

const PACKAGES = ['chromium', 'fonts-noto-color-emoji'];

function install(): boolean {
  if (process.getuid?.() !== 0) return false;
  const apt = (args: string[]) =>
    spawnSync('apt-get', args, {
      stdio: ['ignore', 'inherit', 'inherit'],
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    }).status === 0;
  return apt(['update']) && apt(['install', '-y', '--no-install-recommends', ...PACKAGES]);
}

if (!findChromium() && !(install() && findChromium())) {
  console.error('The tests need Chromium: install it, or set CHROMIUM_PATH to where it is.');
  process.exit(1);
}
