import { createHash } from 'node:crypto';
import type { Plugin } from 'vite';

const LOOPBACK = ['localhost:*', '127.0.0.1:*'];
const over = (scheme: string) => LOOPBACK.map((host) => `${scheme}://${host}`);

/**
 * The Content-Security-Policy of the built page. The page's origin stores the session and the keys of the secret chats,
 * so all scripts must come from there, and none may be made from a text. People choose their server, so connections may
 * go to any host over https, and over http to this machine.
 */
const policyFor = (page: string): Readonly<Record<string, readonly string[]>> => ({
  'default-src': ["'none'"],
  'script-src': [
    "'self'",
    ...[...page.matchAll(/<script>(.*?)<\/script>/gs)].map(([, code]) => sourceOf(code!)),
  ],
  'worker-src': ["'self'"],
  // react-native-web writes the screens' styles into the page.
  'style-src': ["'self'", "'unsafe-inline'"],
  'font-src': ["'self'"],
  'manifest-src': ["'self'"],
  'img-src': ["'self'", 'data:', 'blob:', 'https:', ...over('http')],
  'media-src': ["'self'", 'data:', 'blob:', 'https:', ...over('http')],
  'connect-src': ["'self'", 'data:', 'blob:', 'https:', 'wss:', ...over('http'), ...over('ws')],
  'base-uri': ["'none'"],
  'form-action': ["'none'"],
});

/** Allows one inline script by its hash. */
const sourceOf = (code: string) => `'sha256-${createHash('sha256').update(code).digest('base64')}'`;

export const contentPolicy = (): Plugin => ({
  name: 'content-policy',
  // During development the page contains inline scripts of the build tool, which this policy would block.
  apply: 'build',
  transformIndexHtml: {
    order: 'post',
    handler: (page) => [
      {
        tag: 'meta',
        attrs: {
          'http-equiv': 'Content-Security-Policy',
          content: Object.entries(policyFor(page))
            .map(([name, sources]) => [name, ...sources].join(' '))
            .join('; '),
        },
        injectTo: 'head-prepend',
      },
    ],
  },
});
