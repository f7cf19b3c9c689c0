import { createHash } from 'node:crypto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { device } from '../../platform/device';
import { createMemoryFolder, type MemoryFolder } from '../../platform/doubles/files';
import { log } from '../../platform/log';
import { installer } from '../../platform/native/installer';
import { files } from '../../platform/storage/files';
import {
  checkForUpdate,
  describeCheckResult,
  downloadApk,
  launchInstall,
  settleCheck,
  settleSelfInstall,
  type UpdateManifest,
  verifyApk,
} from './selfUpdateCore';

const apk = new Uint8Array(300_000).map((_, i) => i);
const manifest: UpdateManifest = {
  versionName: '1.2.0',
  versionCode: 42,
  apkUrl: 'https://home.example/updates/android/r.apk',
  sha256: createHash('sha256').update(apk).digest('hex').toUpperCase(),
  md5: createHash('md5').update(apk).digest('hex'),
  size: apk.length,
};

const install = (nativeBuildVersion: string | null) =>
  Object.assign(device, { appInfo: { nativeBuildVersion, applicationId: 'org.example.app' } });

let cache: MemoryFolder;
beforeEach(() => {
  cache = createMemoryFolder();
  vi.spyOn(files, 'cache', 'get').mockReturnValue(cache);
  for (const level of ['info', 'warn'] as const) vi.spyOn(log, level).mockImplementation(() => {});
  install('41');
});
afterEach(() => {
  install(null);
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

/** Checks for an update with this response from the server. */
async function checked(body: unknown, status = 200) {
  const fetch = vi.fn(
    async () => new Response(typeof body === 'string' ? body : JSON.stringify(body), { status }),
  );
  vi.stubGlobal('fetch', fetch);
  const result = await checkForUpdate('wss://home.example/');
  return { result, fetch };
}

test('a newer package of the server is found, an equal one is none', async () => {
  const { result, fetch } = await checked({ ...manifest, notes: 'more' });
  expect(result).toEqual({ kind: 'available', manifest });
  expect(fetch).toHaveBeenCalledWith(
    'https://home.example/updates/android/latest.json',
    expect.objectContaining({ cache: 'no-store', headers: { 'Cache-Control': 'no-cache' } }),
  );
  install('42 (beta)');
  expect((await checked(manifest)).result).toEqual({ kind: 'current', installed: 42, latest: 42 });
});

test.each([
  ...[0, -3, 2.5, '12'].map((versionCode) => ({ versionCode })),
  { size: 0 },
  { sha256: '' },
  { md5: undefined },
  ...[
    '/updates/android/r.apk',
    'http://home.example/r.apk',
    'https://home.example:8443/r.apk',
    'https://elsewhere.example/r.apk',
  ].map((apkUrl) => ({ apkUrl })),
])('a manifest with %o is refused', async (patch) => {
  const { result } = await checked({ ...manifest, ...patch });
  expect(result).toEqual({ kind: 'failed', cause: 'server', reason: 'manifest failed validation' });
});

test('each failure has its cause', async () => {
  const cause = async (body: unknown, status?: number) => {
    const { result } = await checked(body, status);
    return result.kind === 'failed' && [result.cause, result.reason];
  };
  expect(await cause('', 404)).toEqual(['server', 'manifest fetch returned 404']);
  expect(await cause('<html>')).toEqual(['server', 'manifest was not valid JSON']);
  expect(await cause(null)).toEqual(['server', 'manifest failed validation']);
  install('beta');
  expect(await cause(manifest)).toEqual([
    'local',
    'installed versionCode unreadable (nativeBuildVersion=beta)',
  ]);
  install('41');
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('no route')));
  const offline = await checkForUpdate('wss://home.example');
  expect(offline).toEqual({ kind: 'failed', cause: 'network', reason: 'manifest fetch failed' });
  expect(describeCheckResult(offline)).toEqual(describeCheckResult(null));
});

/** Answers every download with these bytes. */
function serve(content: Uint8Array<ArrayBuffer>, status = 200) {
  class Transfer {
    status = status;
    response = new Blob([content]);
    onprogress = (_: object) => {};
    onload = () => {};
    onloadend = () => {};
    open() {}
    send() {
      this.onprogress({ loaded: 1, total: 4, lengthComputable: true });
      this.onprogress({ loaded: 2, total: 0, lengthComputable: false });
      this.onload();
      this.onloadend();
    }
  }
  vi.stubGlobal('XMLHttpRequest', Transfer);
}

test('only the very package of the manifest stays on the disk', async () => {
  serve(apk);
  const heard: number[] = [];
  const file = await downloadApk(manifest, (fraction) => heard.push(fraction));
  await verifyApk(file, manifest);
  expect([cache.names(), heard]).toEqual([['rozerivu-update.apk'], [0.25]]);

  serve(apk.slice(1));
  await expect(downloadApk(manifest).then((short) => verifyApk(short, manifest))).rejects.toThrow('size');
  serve(apk.slice().reverse());
  await expect(downloadApk(manifest).then((other) => verifyApk(other, manifest))).rejects.toThrow('checksum');
  serve(apk);
  const damaged = { ...manifest, md5: '00' };
  await expect(downloadApk(manifest).then((same) => verifyApk(same, damaged))).rejects.toThrow('checksum');
  serve(new Uint8Array(), 404);
  await expect(downloadApk(manifest)).rejects.toThrow('404');
  expect(cache.names()).toEqual([]);
});

test('the installer may read the package', async () => {
  vi.spyOn(installer, 'contentUri').mockImplementation(async (name) => `content://${name}`);
  const start = vi.spyOn(installer, 'startActivity').mockResolvedValue();
  await launchInstall('r.apk');
  expect(start).toHaveBeenCalledWith('android.intent.action.VIEW', {
    data: 'content://r.apk',
    type: 'application/vnd.android.package-archive',
    flags: 1,
  });
});

test.each([
  ['nothing newer', { outcome: { kind: 'current', installed: 1, latest: 1 } }, 'current'],
  ['during a download', { busy: true, manual: true }, 'busy'],
  ['dismissed', { dismissedVersionCode: 42 }, 'dismissed'],
  ['newer than the dismissed', { dismissedVersionCode: 41 }, 'available'],
  ['dismissed, but asked for', { dismissedVersionCode: 42, manual: true }, 'available'],
  ['already here', { readyVersionCode: 42 }, 'ready'],
  ['an older one is here', { readyVersionCode: 41 }, 'available'],
] as const)('whether a found update is shown: %s', (_, patch, expected) => {
  const settled = settleCheck({
    outcome: { kind: 'available', manifest },
    busy: false,
    manual: false,
    dismissedVersionCode: null,
    readyVersionCode: null,
    ...patch,
  });
  expect(settled.show ? settled.phase : settled.result.kind).toBe(expected);
});

test.each([
  ['done', null, true],
  ['pending:41', 42, true],
  ['pending:41', 41, false],
  ['pending:41', null, false],
  ['pending:', 42, false],
  [null, 42, false],
] as const)('the marker %s with version %s', (marker, installed, installedOnce) => {
  expect(settleSelfInstall(marker, installed).installedOnce).toBe(installedOnce);
});
