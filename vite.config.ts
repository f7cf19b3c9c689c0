import { availableParallelism } from 'node:os';
import { fileURLToPath } from 'node:url';
import react from '@vitejs/plugin-react';
import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';
import { checkedSettings } from './scripts/checkedSettings.ts';
import { findChromium } from './scripts/chromium.ts';
import { contentPolicy } from './scripts/contentPolicy.ts';
import { notices } from './scripts/notices.ts';
import { offlineApp } from './scripts/offlineApp.ts';
import { plainScripts } from './scripts/plainScripts.ts';
import { retriedTests } from './scripts/retriedTests.ts';
import { servedFolder } from './scripts/servedFolder.ts';

const executablePath = findChromium();
// For the browsers of the tests, which inherit it.
process.env.FONTCONFIG_FILE ??= fileURLToPath(new URL('scripts/fonts.conf', import.meta.url));
if (process.env.VITEST) {
  // The browser tests need what React's production build lacks.
  process.env.NODE_ENV = 'test';
  // The tests expect dates as they are written in English. Node reads the first, Chromium the second.
  process.env.LC_ALL = 'C.UTF-8';
  process.env.LANGUAGE = 'en';
  // Some of them fail where it is already tomorrow, or still yesterday.
  process.env.TZ = 'UTC';
}
const extensions = ['.web.tsx', '.web.ts', '.web.mjs', '.web.js', '.tsx', '.ts', '.mjs', '.js', '.json'];

/** A test in a real browser may fail by chance on a busy machine. CI retries it, and lists it at the end. */
const retry = process.env.CI ? 2 : 0;

/** How long a test waits for what it expects to see. Only a busy machine needs it; a fast one never waits so long. */
const PATIENCE_MS = 15_000;

export default defineConfig({
  plugins: [
    checkedSettings(),
    react(),
    offlineApp(),
    plainScripts(),
    contentPolicy(),
    notices(),
    servedFolder(),
  ],
  resolve: { alias: { 'react-native': 'react-native-web' }, extensions },
  define: { 'process.env.NODE_ENV': JSON.stringify(process.env.NODE_ENV ?? 'production') },
  build: {
    target: 'es2022',
    chunkSizeWarningLimit: 1200,
  },
  optimizeDeps: {
    rolldownOptions: { resolve: { extensions } },
    // Vite would find these only while browser tests run, and reload their page.
    include: [
      'highlight.js/lib/core',
      ...['bash', 'css', 'javascript', 'json', 'python', 'typescript', 'xml'].map(
        (name) => `highlight.js/lib/languages/${name}`,
      ),
      'idb',
      'lottie-web/build/player/lottie_light',
      'mediabunny',
      'react-dom/client',
      'thumbhash',
      'qr',
      'qr/decode.js',
    ],
  },
  test: {
    reporters: ['default', retriedTests],
    // The app logs thousands of lines, which matter only where a test fails. CI shows all of them, because a test that
    // passes on a retry doesn't count as failed.
    silent: process.env.CI ? false : 'passed-only',
    expect: { poll: { timeout: PATIENCE_MS } },
    provide: { patienceMs: PATIENCE_MS },
    // An array, so that a project's own `setupFiles` are added to these instead of replacing them.
    setupFiles: ['scripts/patientTests.ts', 'scripts/unheardFaults.ts'],
    projects: [
      {
        extends: true,
        test: {
          name: 'node',
          include: ['{src,practice-server,scripts,soak,fuzz}/**/*.test.ts'],
          testTimeout: 120_000,
          sequence: { groupOrder: 0 },
        },
      },
      {
        extends: true,
        // Vitest names its files by whole paths, in which Vite takes brackets for patterns, and then finds nothing.
        optimizeDeps: { entries: ['{src,fuzz}/**/*.test.tsx'] },
        test: {
          name: 'browser',
          include: ['{src,fuzz}/**/*.test.tsx'],
          setupFiles: ['scripts/browserTests.ts'],
          retry,
          testTimeout: 60_000,
          // Node tests run first: at the same time they would leave the browser too little CPU.
          sequence: { groupOrder: 1 },
          maxWorkers: 4,
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            viewport: { width: 412, height: 915 },
            instances: [{ browser: 'chromium' }],
            provider: playwright({
              launchOptions: {
                executablePath,
                args: ['--use-fake-device-for-media-stream', '--use-fake-ui-for-media-stream'],
              },
            }),
          },
        },
      },
      {
        extends: true,
        test: {
          name: 'flows',
          include: ['{flows,scripts}/**/*.flow.ts'],
          globalSetup: 'flows/builtApp.ts',
          retry,
          testTimeout: 180_000,
          hookTimeout: 120_000,
          // Each flow keeps about two cores busy while its phones start.
          maxWorkers: Math.max(1, Math.floor(availableParallelism() / 2)),
          sequence: { groupOrder: 2 },
        },
      },
    ],
  },
});
