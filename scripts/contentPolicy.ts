import { createHash } from 'node:crypto';
import type { Plugin } from 'vite';

const LOOPBACK = ['localhost:*', '127.0.0.1:*'];
const over = (scheme: string) => LOOPBACK.map((host) => `${scheme}://${host}`);

/**
 * What the built page may load and run. The session and the keys of the secret chats live in its origin, so no script
 * comes from anywhere else, and none is made from a text. The server is the person's choice: any one over https, and
 * this very machine.
 */
const policyFor = (page: string): Readonly<Record<string, readonly string[]>> => ({
  'default-src': ["'none'"],
  'script-src': [
    "'self'",
    ...[...page.matchAll(/<script>(.*?)<\/script>/gs)].map(([, code]) => sourceOf(code!)),
  ],
  'worker-src': ["'self'"],
  // The toolkit writes the styles of the screens into the page.
  'style-src': ["'self'", "'unsafe-inline'"],
  'font-src': ["'self'"],
  'manifest-src': ["'self'"],
  'img-src': ["'self'", 'data:', 'blob:', 'https:', ...over('http')],
  'media-src': ["'self'", 'data:', 'blob:', 'https:', ...over('http')],
  'connect-src': ["'self'", 'data:', 'blob:', 'https:', 'wss:', ...over('http'), ...over('ws')],
  'base-uri': ["'none'"],
  'form-action': ["'none'"],
});

/** Allows this very script where it stands in the page. */
const sourceOf = (code: string) => `'sha256-${createHash('sha256').update(code).digest('base64')}'`;

export const contentPolicy = (): Plugin => ({
  name: 'content-policy',
  // The page that is served while one develops carries scripts of the build tool.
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
