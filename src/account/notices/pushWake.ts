import { push } from '../../platform/push';

/** To be called when the process starts, before any screen. The first message loads the code that shows it. */
export const registerPushBackgroundHandler = (): void =>
  push.setBackgroundHandler(async ({ data }) => (await import('./push')).handleWake(data));
