// The doors for texts: messages, code, links that people tap and codes that they scan.

import { parseNotificationTag } from '../src/account/notifications/notificationTags';
import { buildLinkQrPayload, parseLinkQrPayload } from '../src/e2e/devices/linkQr';
import { buildPairQr, parsePairQr } from '../src/e2e/devices/provisionV2';
import { parseRecoveryCode, parseRecoveryQr } from '../src/e2e/devices/recovery';
import { parseUrl } from '../src/platform/network/url';
import { canHighlight, highlightCode } from '../src/ui/thread/body/codeHighlight';
import { bodyCopyText } from '../src/ui/thread/body/copyText';
import { deceptiveLinkHost, urlTransform } from '../src/ui/thread/body/linkSafety';
import { longChunks, splitLongBody } from '../src/ui/thread/body/longMessage';
import { type BodyBlock, type BodyInline, parseMessageBody } from '../src/ui/thread/body/messageBody';
import { previewLine } from '../src/vocabulary/chat/previews';
import { inviteCodeOf } from '../src/vocabulary/community/invites';
import { handleFromFriendLink } from '../src/vocabulary/people/friendLinks';
import { allowedMediaUrl, serverUrlOf } from '../src/vocabulary/server';
import type { Door } from './fuzz';

const HOME = 'wss://home.example';
const MAY_OPEN = ['https:', 'http:', 'mailto:', 'rozerivu:'];

function linksOf(parts: readonly (BodyBlock | BodyInline)[]): string[] {
  return parts.flatMap((part) => {
    const kids = 'kids' in part ? linksOf(part.kids) : [];
    if (part.k === 'link') return [part.href, ...kids];
    return part.k === 'list' ? part.items.flatMap(linksOf) : kids;
  });
}

const badLink = (links: readonly string[]): string | undefined => {
  const bad = links.find((href) => !MAY_OPEN.includes(parseUrl(href)?.protocol ?? ''));
  return bad === undefined ? undefined : `leads to ${bad.slice(0, 80)}`;
};

const mentions = [
  { userId: 'ann', name: 'Ann' },
  { userId: 'bot', name: 'An', kind: 'bot' as const },
];

const messages: readonly string[] = [
  'Hello *you*, **look** at __this__ and ~~that~~, @Ann!',
  '||A secret|| and `code` and https://home.example/path?a=1#b.',
  '# Title\n\n> quoted\n> - one\n>   1. two\n\n```ts\nconst a = <T>(b: T) => b;\n```',
  '| a | b |\n| - | - |\n| [x](https://a.example) | ![y](z "t") |\n\n[^1]: note\n\ntext[^1]',
  '<b>bold</b> &amp; www.example.org, me@example.org\n***\n\n    indented',
];

const read = (text: string): readonly string[] => {
  const body = parseMessageBody(text, { mentions, selfId: 'ann' });
  return body.kind === 'md' ? linksOf(body.blocks) : [];
};

const thread: Door = {
  name: 'a message in its thread',
  samples: messages,
  enter(thing, timed) {
    const text = String(thing);
    timed(() => previewLine(text));
    return badLink(timed(() => read(splitLongBody(text, mentions).preview)));
  },
};

const reader: Door = {
  name: 'a long message, opened and copied',
  samples: messages,
  enter(thing, timed) {
    const text = String(thing);
    timed(() => bodyCopyText(text, { mentions }));
    return badLink(timed(() => longChunks(text)).flatMap((chunk) => timed(() => read(chunk.text))));
  },
};

const code: Door = {
  name: 'code',
  samples: ['ts', 'css', 'json', 'bash', 'python', 'xml'].map((language) => ({
    language,
    text: 'const a = { b: [1, "two"] }; // three\n<a href="x">y</a> def f(): return "z" # no',
  })),
  enter(thing, timed) {
    const { language, text } = thing as { language?: unknown; text?: unknown };
    const known = typeof language === 'string' && canHighlight(language) ? language : undefined;
    timed(() => highlightCode(String(text), known));
    return undefined;
  },
};

const links: Door = {
  name: 'a link',
  samples: [
    'https://home.example/invite/AB12',
    'rozerivu://invite/AB12',
    'rozerivu://friend/Ann%230001',
    'https://www.example.org:8080/a/b?c=d#e',
    'mailto:ann@example.org',
    'wss://home.example/gateway',
    'dm:ann',
    'event:club:e1',
  ],
  enter(thing, timed) {
    const text = String(thing);
    timed(() => [inviteCodeOf(text, HOME), handleFromFriendLink(text), parseNotificationTag(text)]);
    timed(() => [deceptiveLinkHost(text, text), deceptiveLinkHost(text, 'https://home.example/')]);
    const server = serverUrlOf(text);
    if (server !== null && !/^wss?:\/\/[^/@]+/.test(server)) return `counts as the server ${server}`;
    const picture = allowedMediaUrl(text, HOME);
    if (picture && !picture.startsWith('data:') && parseUrl(picture)?.hostname !== 'home.example') {
      return 'counts as a picture of the server';
    }
    if (picture && /["\\]/.test(picture)) return 'ends the text of a style';
    const href = urlTransform(text);
    return href === '' ? undefined : badLink([href]);
  },
};

const KEY = 'A'.repeat(43);
const codes: Door = {
  name: 'a scanned code',
  samples: [
    buildLinkQrPayload({ url: HOME, code: 'c0de' }),
    buildLinkQrPayload({
      url: HOME,
      code: 'c0de',
      secret: { sdId: 'A'.repeat(22), aPub: KEY, s: KEY, v: 2 },
    }),
    buildPairQr({
      userId: 'ann',
      aSdId: 'A'.repeat(22),
      aPub: new Uint8Array(32),
      ticket: `p_${'A'.repeat(22)}`,
      secret: new Uint8Array(32),
    }),
  ],
  enter(thing, timed) {
    const text = String(thing);
    timed(() => [parsePairQr(text, 'ann'), parseRecoveryCode(text), parseRecoveryQr(text, 'ann')]);
    const payload = timed(() => parseLinkQrPayload(text));
    return payload && (payload.url === '' || payload.code === '') ? 'signs in with nothing' : undefined;
  },
};

export const textDoors: readonly Door[] = [thread, reader, code, links, codes];
