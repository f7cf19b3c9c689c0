export interface Device {
  /** What the person knows this device by; null when the system does not tell. */
  modelName(): Promise<string | null>;
  /** 0 for a page: the browser asks for Android's permissions itself. */
  androidApiLevel(): number;
  /** What is known of an installed package; null for a page. */
  readonly appInfo: { readonly nativeBuildVersion: string | null; readonly applicationId: string | null };
}

/** What some browsers tell of themselves, on secure pages. */
interface UserAgentData {
  readonly brands: readonly { readonly brand: string }[];
  readonly platform: string;
  readonly mobile: boolean;
  getHighEntropyValues(names: readonly string[]): Promise<{ readonly model?: string }>;
}

const userAgentData = () =>
  (globalThis.navigator as { readonly userAgentData?: UserAgentData } | undefined)?.userAgentData;

/** Whether this is a Chromium on an Android phone, neither on a tablet nor asking for pages as a computer does. */
export function isAndroidPhone(): boolean {
  const agent = userAgentData();
  return agent?.platform === 'Android' && agent.mobile;
}

/** Beside their own name, browsers list one brand that doesn't exist, and what they are built on. */
const IS_NO_BROWSER = /not.{0,3}a.{0,3}brand/i;
const FOUNDATION = 'Chromium';

function browserName(brands: UserAgentData['brands']): string {
  const names = brands.map(({ brand }) => brand).filter((name) => !IS_NO_BROWSER.test(name));
  return names.find((name) => name !== FOUNDATION) ?? names[0] ?? '';
}

/** Firefox and Safari tell of themselves only in their user agent, and so does Chrome on plain http. */
function nameInUserAgent(): string | null {
  const find = (names: RegExp) => names.exec(globalThis.navigator?.userAgent)?.[0];
  const system = find(/Android|Windows|Mac|Linux(?!; Android)/);
  return (
    find(/iPhone|iPad/) ?? ([find(/Firefox|Chrome|Safari/), system].filter(Boolean).join(' on ') || null)
  );
}

/**
 * What the label of a device says of it if it is one that `modelName` gives to a browser: "Firefox on Linux" is a
 * computer. The platform tells nothing there, as this app signs in as "android" in every browser.
 */
export function browserDevice(label: string): 'phone' | 'computer' | undefined {
  if (/^(iPhone|iPad)$| on Android$/.test(label)) return 'phone';
  return / on (Windows|Mac|macOS|Linux|Chrom\w+ OS)$/.test(label) ? 'computer' : undefined;
}

export const device: Device = {
  async modelName() {
    const agent = userAgentData();
    if (!agent) return nameInUserAgent();
    const { model } = await agent.getHighEntropyValues(['model']);
    return model || [browserName(agent.brands), agent.platform].filter(Boolean).join(' on ') || null;
  },
  androidApiLevel: () => 0,
  appInfo: { nativeBuildVersion: null, applicationId: null },
};
