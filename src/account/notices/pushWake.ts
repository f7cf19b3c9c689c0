import { push } from '../../platform/push';

/** To be called when the process starts, before any screen. What it takes to show a message comes with the first. */
export const registerPushBackgroundHandler = (): void =>
  push.setBackgroundHandler(async ({ data }) => (await import('./push')).handleWake(data));
