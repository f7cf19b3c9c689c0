export interface Device {
  /** Null when the system does not tell. */
  modelName(): string | null;
  /** 0 where there is no Android. */
  androidApiLevel(): number;
  /** What is known of an installed package; null for a page. */
  readonly appInfo: { readonly nativeBuildVersion: string | null; readonly applicationId: string | null };
}

export const device: Device = {
  modelName: () => null,
  androidApiLevel: () => 0,
  appInfo: { nativeBuildVersion: null, applicationId: null },
};
