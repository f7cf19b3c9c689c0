import type { Plugin } from 'vite';
import { validateServerUrl } from '../src/vocabulary/server';

/** Describes what is wrong with a build's settings; undefined when nothing is. */
export function faultOfSettings(env: Readonly<Record<string, string | undefined>>): string | undefined {
  const { VITE_SERVER_URL: server, VITE_STUN_SERVERS: stun = '' } = env;
  const serverFault = server && validateServerUrl(server);
  if (serverFault) return `VITE_SERVER_URL is ${server}. ${serverFault}`;
  const other = stun.split(/[\s,]+/).find((address) => address && !/^stun:./.test(address));
  return (
    other &&
    `VITE_STUN_SERVERS has ${other}. Each address must start with stun:, as in stun:stun.example.org:3478.`
  );
}

/** Fails the build on a wrong setting, which the app would ignore silently. */
export const checkedSettings = (): Plugin => ({
  name: 'checked-settings',
  configResolved({ env }) {
    const fault = faultOfSettings(env);
    if (fault) throw new Error(fault);
  },
});
