// Which links a message may open, and which of them pretend to lead elsewhere.
import { type ParsedUrl, parseUrl } from '../../../platform/network/url';
import { stripInvisible } from '../../../vocabulary/invisible';

const APP_LINK = /^rozerivu:\/\/(?:invite|friend)\//;

/** The address to open, or an empty text for one that must not be opened from a message. */
export function urlTransform(url: string): string {
  const parsed = parseUrl(stripInvisible(url).trim());
  if (!parsed) return '';
  const { protocol, href } = parsed;
  const web = protocol === 'https:' || protocol === 'http:' || protocol === 'mailto:';
  return web || APP_LINK.test(href) ? href : '';
}

const bareHost = (host: string) => host.replace(/^www\./, '').replace(/\.+$/, '');
const hostOfUrl = ({ protocol, pathname, hostname }: ParsedUrl) =>
  protocol === 'mailto:' ? pathname.slice(pathname.lastIndexOf('@') + 1).toLowerCase() : hostname;

// Repetitions are bounded, or a long text without a host would be searched anew from each letter.
const NAMED_HOST =
  /https?:[/\\]+([^\s/?#\\()<>"',;]+)\S*|(?:[\p{L}\p{M}\p{N}-]{1,63}\.){1,8}(\p{L}{2,24}|xn--[a-z\d-]{1,59})(?![\p{L}\p{N}])(?:[/?#\\]\S*)?/giu;

/** "README.md" and "Node.js" look like hosts, but name a file or a thing. */
const FILE_ENDING =
  /^(?:c|cc|cpp|cs|css|csv|docx?|gif|go|h|html?|ini|java|jpe?g|js|json|jsx|kt|log|md|mjs|mp3|mp4|pdf|php|png|py|rb|rs|sh|sql|svg|toml|ts|tsx|txt|wasm|webp|xlsx?|xml|ya?ml|zip)$/i;

/** Some of these endings belong to countries, too. This tells such an address from a file. */
const ADDRESS = /^www\.|\.(?:cc|md|py|rs|sh|zip)[/?]/i;

/** Latin letters, and letters of other scripts that look the same. */
const LATIN =
  'a-z\\d\\-\\u0251\\u0261\\u03b1\\u03b9\\u03ba\\u03bd\\u03bf\\u03c1\\u03c4\\u03c5\\u03c7\\u0430\\u0432\\u0435\\u043a\\u043c-\\u043e\\u0440-\\u0443\\u0445\\u0455\\u0456\\u0458\\u04bb\\u04cf\\u0501\\u051b\\u051d\\u0570\\u0578\\u057d\\u0585';
const LOOKS_LATIN = new RegExp(`^[${LATIN}]+$`, 'iu');

/** Whether a host has letters of another script, or signs, and looks like a Latin one because of them. */
function posesAsLatin(name: string): boolean {
  // These look like the slash that ends a host: "bank.com∕login.evil.com".
  if (/[\u1735\u2044\u2215\u2571\u27cb\u29f8\u2cc6\u2e4a]/.test(name)) return true;
  const parts = name.split('.');
  const isForeign = (part: string) => /[^\0-\x7f]/.test(part);
  return !isForeign(parts.at(-1) ?? '') && parts.some((part) => isForeign(part) && LOOKS_LATIN.test(part));
}

/** A login before a host, such as "ben:secret@", but not "localhost:3000@". */
const LOGIN = /^[\w-]+:(?!\d+@)[^.@]*@/;

/** A longer text over a link hides something in it, or is meant to keep this search busy. */
const MAX_LINK_TEXT = 2000;

// Text right beside a link that may read as part of the same address.
const ADDRESS_BEFORE = new RegExp(`[${LATIN}.:/\\\\@?&=#%_~+]*$`, 'iu');
const ADDRESS_AFTER = new RegExp(`^[${LATIN}.:/\\\\@]*`, 'iu');
// The same for a link whose text is an address itself: "pay" before "pal.com", and ".bank.com" after "account.info". A
// number or a dash before it belongs to a list.
const NAME_BEFORE = new RegExp(`(?![\\d-])[${LATIN}]*$`, 'iu');
const NAME_AFTER = new RegExp(`^[${LATIN}.]*`, 'iu');

/** Where the blank after a full stop is missing, two words look like a host. These endings are seldom words. */
const HOST_ENDING =
  /^(?:[a-z]{2}|[A-Z]{2}|(?:com|net|org|edu|gov|info|biz|app|dev|bank|shop|store|online|site|cloud|xyz)|(?:COM|NET|ORG))$/;

const plain = (text: string) =>
  stripInvisible(text)
    // Browsers draw the last three without any width, too.
    .replace(/[\p{Default_Ignorable_Code_Point}\u2028\u2029\ufffc]/gu, '')
    .normalize('NFKC')
    .replaceAll('。', '.');

interface Beside {
  readonly before?: string;
  readonly after?: string;
}

/** The host that a link leads to, if its text names another one, alone or together with the text right beside it. */
export function deceptiveLinkHost(
  visibleText: string,
  href: string,
  { before = '', after = '' }: Beside = {},
): string | undefined {
  const target = parseUrl(href);
  if (!target) return undefined;
  const host = hostOfUrl(target);
  if (visibleText.length > MAX_LINK_TEXT) return host;
  const differs = (authority: string) => {
    // Only the host: with the signs behind it, the address in "[http://localhost:3000.]" couldn't be read.
    const name = authority.replace(/^(\[[^\]]*\]|[^:\]|]*).*$/, '$1');
    const named = parseUrl(`http://${name}`)?.hostname;
    return named === undefined || bareHost(named) !== bareHost(host) || posesAsLatin(name);
  };
  const whatIsNamed = ([written, authority, ending = '']: RegExpExecArray) => {
    const isFile = authority === undefined && FILE_ENDING.test(ending) && !ADDRESS.test(written);
    if (isFile) return 'a file';
    // What stands before an "@" is no host, but people read it as one, unless it is a login.
    const names = authority?.replace(LOGIN, '').split('@') ?? [written.replace(/[/?#\\].*$/s, '')];
    return names.some(differs) ? 'another host' : 'the host of the link';
  };

  const shown = plain(visibleText);
  const text = target.protocol === 'mailto:' ? shown.replace(/^\S*@/, '') : shown;
  const named = Array.from(text.matchAll(NAMED_HOST), whatIsNamed);
  if (named.includes('another host')) return host;

  const isAddress = named.includes('the host of the link');
  const nearBefore = text === shown ? plain(before.split(/\s/).at(-1) ?? '') : '';
  const nearAfter = plain(after.split(/\s/, 1)[0] ?? '');
  const start = (isAddress ? NAME_BEFORE : ADDRESS_BEFORE).exec(nearBefore)?.[0] ?? '';
  const end = (isAddress ? NAME_AFTER : ADDRESS_AFTER).exec(nearAfter)?.[0] ?? '';
  if (!start && !end) return undefined;
  const isJoined = (match: RegExpExecArray) => {
    const [written, authority, ending = ''] = match;
    const isApart = match.index >= start.length + text.length || match.index + written.length <= start.length;
    const isHost = authority !== undefined || /^www\./i.test(written) || HOST_ENDING.test(ending);
    return !isApart && isHost && !/^\d{1,2}\./.test(written);
  };
  const joined = [...(start + text + end).matchAll(NAMED_HOST)].filter(isJoined);
  return joined.some((match) => whatIsNamed(match) === 'another host') ? host : undefined;
}
