// For a native app only: a browser can't install packages.
// The steps by which the app replaces its own package, and what the person reads of them.
import { hexOf } from '../../e2e/bytes';
import { systemClock } from '../../platform/clock';
import { startHash } from '../../platform/crypto/crypto';
import { device } from '../../platform/device';
import { log } from '../../platform/log';
import { installer } from '../../platform/native/installer';
import { downloadBlob, type HttpResponse, request } from '../../platform/network/http';
import { parseUrl } from '../../platform/network/url';
import { files } from '../../platform/storage/files';
import { httpBase } from '../../vocabulary/server';

/** What the server publishes about its newest package. */
export interface UpdateManifest {
  readonly versionName: string;
  readonly versionCode: number;
  readonly apkUrl: string;
  /** Both digests are in hexadecimal. */
  readonly sha256: string;
  readonly md5: string;
  /** In bytes. */
  readonly size: number;
}

export interface CheckFailure {
  readonly kind: 'failed';
  readonly cause: 'network' | 'server' | 'local';
  /** For the log. */
  readonly reason: string;
}

export type UpdateCheckResult =
  | CheckFailure
  | { readonly kind: 'current'; readonly installed: number; readonly latest: number }
  | { readonly kind: 'available'; readonly manifest: UpdateManifest }
  /** A download or an installation runs. */
  | { readonly kind: 'busy' }
  /** The person has dismissed that version. */
  | { readonly kind: 'dismissed' };

interface CheckResultText {
  readonly ok: boolean;
  readonly short: string;
  readonly line: string;
}

export type UpdateStage = 'download' | 'install';

const CHECK_TIMEOUT_MS = 20_000;
const CHECK_HEADERS = { 'Cache-Control': 'no-cache' } as const;

const PACKAGE = 'rozerivu-update.apk';
const PACKAGE_TYPE = 'application/vnd.android.package-archive';
const FLAG_GRANT_READ = 1;
/** In bytes; hashing more at once would block the screen. */
const HASHED_AT_ONCE = 262_144;

const updatesBaseUrl = (serverUrl: string): string => `${httpBase(serverUrl)}/updates/android`;

/** Null where no package is installed. */
export function installedVersionCode(): number | null {
  const digits = /^\d+/.exec(device.appInfo.nativeBuildVersion ?? '');
  return digits && Number(digits[0]);
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';
const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) > 0;

/** Undefined for an invalid manifest; above all, the package must come from the manifest's own server. */
function parseUpdateManifest(value: unknown, manifestUrl: string): UpdateManifest | undefined {
  const { versionName, versionCode, apkUrl, sha256, md5, size } = (value ?? {}) as Record<string, unknown>;
  if (!isText(versionName) || !isCount(versionCode) || !isText(apkUrl)) return undefined;
  if (!isText(sha256) || !isText(md5) || !isCount(size)) return undefined;
  const [packageOrigin, origin] = [parseUrl(apkUrl)?.origin, parseUrl(manifestUrl)?.origin];
  if (!packageOrigin || !origin) return undefined;
  if (packageOrigin !== origin) {
    log.warn(`[selfUpdate] refusing cross-origin apkUrl (${packageOrigin} != ${origin})`);
    return undefined;
  }
  return { versionName, versionCode, apkUrl, sha256, md5, size };
}

/** Never rejects. */
export async function checkForUpdate(serverUrl: string): Promise<UpdateCheckResult> {
  const url = `${updatesBaseUrl(serverUrl)}/latest.json`;
  const failed = (cause: CheckFailure['cause'], reason: string, ...details: unknown[]): CheckFailure => {
    log.warn(`[selfUpdate] ${reason} — ${url}`, ...details);
    return { kind: 'failed', cause, reason };
  };

  // Without an installed version there is nothing to compare with the server's.
  const { nativeBuildVersion } = device.appInfo;
  if (nativeBuildVersion === null) return { kind: 'failed', cause: 'local', reason: 'no package installed' };
  const installed = installedVersionCode();
  if (installed === null) {
    return failed('local', `installed versionCode unreadable (nativeBuildVersion=${nativeBuildVersion})`);
  }

  const started = systemClock.monotonic();
  let answer: HttpResponse;
  try {
    answer = await request({
      url,
      headers: CHECK_HEADERS,
      cache: 'no-store',
      timeoutMs: CHECK_TIMEOUT_MS,
    });
  } catch (error) {
    const late = systemClock.monotonic() - started >= CHECK_TIMEOUT_MS;
    const how = late ? `timed out after ${CHECK_TIMEOUT_MS / 1000}s` : 'failed';
    return failed('network', `manifest fetch ${how}`, error);
  }
  if (answer.status < 200 || answer.status > 299) {
    return failed('server', `manifest fetch returned ${answer.status}`);
  }

  let body: unknown;
  try {
    body = JSON.parse(answer.text());
  } catch (error) {
    return failed('server', 'manifest was not valid JSON', error);
  }
  const manifest = parseUpdateManifest(body, url);
  if (!manifest) return failed('server', 'manifest failed validation', body);

  const latest = manifest.versionCode;
  const isNewer = latest > installed;
  const modified = answer.header('Last-Modified') ?? 'none';
  log.info(
    `[selfUpdate] ${isNewer ? 'update available' : 'up to date'}: installed ${installed}, latest ${latest} (Last-Modified ${modified}) — ${url}`,
  );
  return isNewer ? { kind: 'available', manifest } : { kind: 'current', installed, latest };
}

const FAILURE_LINES: Readonly<Record<CheckFailure['cause'], string>> = {
  network: "Couldn't check for the update just now. Check your connection and try again.",
  server: "The update server didn't give a usable answer. Download the update from the website instead.",
  local:
    "This install can't read its own version, so it can't compare. Download the update from the website instead.",
};

const UPDATE_FOUND: CheckResultText = {
  ok: true,
  short: 'Update found',
  line: 'A new version is out — tap Check for the update to show it again.',
};

export function describeCheckResult(result: UpdateCheckResult | null): CheckResultText {
  switch (result?.kind) {
    case 'current':
      return {
        ok: true,
        short: 'Up to date',
        line: 'No newer version found yet — try again shortly.',
      };
    case 'available':
    case 'dismissed':
      return UPDATE_FOUND;
    case 'busy':
      return {
        ok: true,
        short: 'Downloading',
        line: 'An update is already on its way — give it a moment.',
      };
    default:
      return { ok: false, short: "Couldn't check", line: FAILURE_LINES[result?.cause ?? 'network'] };
  }
}

interface CheckToSettle {
  readonly outcome: UpdateCheckResult;
  readonly busy: boolean;
  /** The person asked for the check. */
  readonly manual: boolean;
  readonly dismissedVersionCode: number | null;
  /** The version of the package that is downloaded and verified already. */
  readonly readyVersionCode: number | null;
}

type SettledCheck =
  | { readonly show: false; readonly result: UpdateCheckResult }
  | {
      readonly show: true;
      readonly result: UpdateCheckResult;
      readonly manifest: UpdateManifest;
      readonly phase: 'available' | 'ready';
      readonly clearDismissal: boolean;
    };

/** Whether the person is shown what a check found. */
export function settleCheck(check: CheckToSettle): SettledCheck {
  const { outcome, busy, manual, dismissedVersionCode, readyVersionCode } = check;
  if (outcome.kind !== 'available') return { show: false, result: outcome };
  if (busy) return { show: false, result: { kind: 'busy' } };
  const { manifest } = outcome;
  if (!manual && dismissedVersionCode !== null && manifest.versionCode <= dismissedVersionCode) {
    return { show: false, result: { kind: 'dismissed' } };
  }
  const phase = readyVersionCode === manifest.versionCode ? 'ready' : 'available';
  return { show: true, result: outcome, manifest, phase, clearDismissal: manual };
}

/** Returns the name of the file in the cache folder. `onProgress` gets fractions from 0 to 1. */
export async function downloadApk(
  { apkUrl }: UpdateManifest,
  onProgress?: (fraction: number) => void,
): Promise<string> {
  await files.cache.delete(PACKAGE).catch(() => {});
  const { status, body } = await downloadBlob(apkUrl, {
    onProgress(done, total) {
      if (total > 0) onProgress?.(done / total);
    },
  });
  if (status !== 200) throw new Error(`The update server answered ${status}`);
  await files.cache.write(PACKAGE, body);
  return PACKAGE;
}

async function hasDigests(blob: Blob, expected: Pick<UpdateManifest, 'sha256' | 'md5'>): Promise<boolean> {
  const [sha256, md5] = [startHash('sha256'), startHash('md5')];
  for (let at = 0; at < blob.size; at += HASHED_AT_ONCE) {
    const piece = new Uint8Array(await blob.slice(at, at + HASHED_AT_ONCE).arrayBuffer());
    sha256.update(piece);
    md5.update(piece);
  }
  return (
    hexOf(sha256.digest()) === expected.sha256.toLowerCase() &&
    hexOf(md5.digest()) === expected.md5.toLowerCase()
  );
}

/** Rejects, and deletes the file, unless its size and digests are those of the manifest. */
export async function verifyApk(file: string, manifest: UpdateManifest): Promise<void> {
  const blob = await files.cache.blob(file);
  const problem =
    blob?.size !== manifest.size
      ? 'Downloaded file size does not match the update manifest.'
      : (await hasDigests(blob, manifest))
        ? null
        : 'Downloaded file checksum does not match the update manifest.';
  if (!problem) return;
  await files.cache.delete(file).catch(() => {});
  throw new Error(problem);
}

/** The system may empty the cache folder at any time. */
export const apkIsThere = (file: string): Promise<boolean> =>
  files.cache.blob(file).then(
    (blob) => blob !== null,
    () => false,
  );

export async function launchInstall(file: string): Promise<void> {
  await installer.startActivity('android.intent.action.VIEW', {
    data: await installer.contentUri(file),
    type: PACKAGE_TYPE,
    flags: FLAG_GRANT_READ,
  });
}

/** Opens the system's page on which the person lets this app install packages. */
export async function openInstallPermissionSettings(): Promise<void> {
  const { applicationId } = device.appInfo;
  if (!applicationId) {
    log.warn('[selfUpdate] applicationId unavailable — cannot open install-permission settings');
    return;
  }
  await installer.startActivity('android.settings.MANAGE_UNKNOWN_APP_SOURCES', {
    data: `package:${applicationId}`,
  });
}

export const updateFailureMessage = (stage: UpdateStage): string =>
  stage === 'download'
    ? 'The update didn’t download completely. Check your internet and tap Try again.'
    : 'Android didn’t open the installer. Tap Try again.';

interface SettledSelfInstall {
  readonly installedOnce: boolean;
  /** The marker to store from now on. */
  readonly write?: string;
}

/** Whether this app has ever updated itself, from the marker it left when it opened the installer. */
export function settleSelfInstall(marker: string | null, installed: number | null): SettledSelfInstall {
  if (marker === 'done') return { installedOnce: true };
  const from = /^pending:(\d+)$/.exec(marker ?? '')?.[1];
  return from !== undefined && installed !== null && installed > Number(from)
    ? { installedOnce: true, write: 'done' }
    : { installedOnce: false };
}
