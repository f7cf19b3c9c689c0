import type { Plugin } from 'vite';
import { jsonObject } from '../src/vocabulary/jsonObject.ts';
import { validateServerUrl } from '../src/vocabulary/server.ts';

/** The values of the push messages' project that the app needs, with what each looks like. */
const PUSH_VALUES: Readonly<Record<string, RegExp>> = {
  apiKey: /./,
  appId: /^\d+:\d+:web:\w+$/,
  messagingSenderId: /^\d+$/,
  projectId: /./,
  // 65 bytes, the first of which is a 4. The private key beside it is shorter.
  vapidKey: /^B[\w-]{86}$/,
};

function faultOfPushProject(setting: string): string | undefined {
  const project = jsonObject(setting);
  if (!project) {
    return 'VITE_PUSH_PROJECT must be JSON, with double quotes around names and values: {"apiKey": "…", …}.';
  }
  const wrong = Object.entries(PUSH_VALUES).find(([name, form]) => {
    const value = project[name];
    return typeof value !== 'string' || !form.test(value);
  });
  if (!wrong) return undefined;
  const [name] = wrong;
  if (!(name in project)) return `VITE_PUSH_PROJECT lacks ${name}.`;
  const hint = name === 'vapidKey' ? ' It must be the public key of the web push certificate.' : '';
  return `VITE_PUSH_PROJECT has a wrong ${name}.${hint}`;
}

/** Describes what is wrong with a build's settings; undefined when nothing is. */
export function faultOfSettings(env: Readonly<Record<string, string | undefined>>): string | undefined {
  const { VITE_SERVER_URL: server, VITE_STUN_SERVERS: stun = '', VITE_PUSH_PROJECT: push } = env;
  const serverFault = server && validateServerUrl(server);
  if (serverFault) return `VITE_SERVER_URL is ${server}. ${serverFault}`;
  const other = stun.split(/[\s,]+/).find((address) => address && !/^stun:./.test(address));
  if (other) {
    return `VITE_STUN_SERVERS has ${other}. Each address must start with stun:, as in stun:stun.example.org:3478.`;
  }
  return push ? faultOfPushProject(push) : undefined;
}

/** Fails the build on a wrong setting, which the app would ignore silently. */
export const checkedSettings = (): Plugin => ({
  name: 'checked-settings',
  configResolved({ env }) {
    const fault = faultOfSettings(env);
    if (fault) throw new Error(fault);
  },
});
