import { expect, test } from 'vitest';
import { type BodyBlock, type BodyInline, heldMessageBody, parseMessageBody } from './messageBody';

const ann = { userId: 'u1', name: 'Ann' };
const annLee = { userId: 'u2', name: 'Ann Lee' };
const quizzy = { userId: 'u1', name: 'Quizzy', kind: 'bot' as const };

/** Writes blocks and runs in short, such as `strong(text)`, with " / " between blocks. */
function brief(item: BodyBlock | BodyInline): string {
  if (item.k === 'text') return item.text;
  if (item.k === 'pre') return `pre[${item.lang ?? ''}](${item.text})`;
  if (item.k === 'list') {
    return `list[${item.numbers ?? '-'}](${item.items.map((i) => i.map(brief).join(' / ')).join(' | ')})`;
  }
  if (item.k === 'mention') return `<${item.name}${item.me ? ' me' : ''}${item.bot ? ' bot' : ''}>`;
  if (item.k === 'link') {
    return `link[${item.href}${item.warnHost ? ` ⚠${item.warnHost}` : ''}](${item.kids.map(brief).join('')})`;
  }
  if (item.k === 'h') return `h${item.level}(${item.kids.map(brief).join('')})`;
  if ('kids' in item) {
    const kids = item.kids.map(brief).join(item.k === 'quote' ? ' / ' : '');
    return item.k === 'p' ? kids : `${item.k}(${kids})`;
  }
  return item.k === 'code' ? `code(${item.text})` : item.k;
}

function read(text: string, mentions = [ann, annLee, quizzy]): string {
  const parsed = parseMessageBody(text, { mentions, selfId: 'u1' });
  return parsed.kind === 'plain' ? 'plain' : parsed.blocks.map(brief).join(' / ');
}

test.each([
  ['**a** *b* _c_ __d__ ~~e~~ `f`', 'strong(a) em(b) em(c) u(d) strike(e) code(f)'],
  ['# a\n### b\n#### c', 'h1(a) / h3(b) / c'],
  ['```js\nx\n```\n\n    y', 'pre[js](x) / pre[](y)'],
  ['3. a\n4. b\n\n- c', 'list[3,4](a | b) / list[-](c)'],
  ['24. a\n31. b\n31. c\n1. d', 'list[24,31,31,1](a | b | c | d)'],
  ['> a\n>\n> b\n\n---', 'quote(a / b) / hr'],
  // A line below a quote or a list answers it, and is no part of it.
  ['> a\n> b\nc\nd', 'quote(a\nb) / c\nd'],
  ['> - a\n> b\n\n1. c\nd', 'quote(list[-](a) / b) / list[1](c) / d'],
  ['>:(\n\n>5 *a* > b', '>:( / >5 em(a) > b'],
  ['>a\nb', 'quote(a) / b'],
  ['>¿*a*?\nb', 'quote(¿em(a)?) / b'],
  ['| a | b |\n|---|---|\n| c | d |\n| | |', 'a b / c d'],
  ['a  \nb\nc', 'plain'],
  ['*a*  \nb\nc', 'em(a)brb\nc'],
  ['```js', 'plain'],
  ['if a_b 3 - 1 = 2:\n    c || "\\n"\n\n    d', 'plain'],
  ['a_b:\n\n    c\n    d', 'a_b: / pre[](c\nd)'],
  ['4*5*3 m, *2*3* a*b*c 東*京*都', '4*5*3 m, em(2*3) a*b*c 東em(京)都'],
  ['9~12, 13~15, จันทร์~ศุกร์, bye~👋 ~b~, a~~b~~c', '9~12, 13~15, จันทร์~ศุกร์, bye~👋 strike(b), astrike(b)c'],
  ['"\\\\b\\c" **C:\\d\\\\** \\\\||e||', '"\\\\b\\c" strong(C:\\d\\) \\spoiler(e)'],
  ['src/**/*.b src/**/*.c ..\\.. *d* \\\n  e', 'src/**/*.b src/**/*.c ..\\.. em(d) \\\ne'],
  ['D:\\_a D:\\a\\.b\\__c__ a\\*.b *d*', 'D:\\_a D:\\a\\.b\\__c__ a\\*.b em(d)'],
  ['\\(\\d+\\) a\\.b ¯\\_(ツ)_/¯ ¯\\\\_(ツ)_/¯ *b*', '\\(\\d+\\) a\\.b ¯\\_(ツ)_/¯ ¯\\\\_(ツ)_/¯ em(b)'],
  ['\\*a\\* \\*.b c\\_d 2\\*3 *b*', '*a* *.b c_d 2*3 em(b)'],
  ['copy *.* -H "accept: */*" (*_*) ^_^ *👍* *٥٠٪*', 'copy *.* -H "accept: */*" (*_*) ^_^ em(👍) em(٥٠٪)'],
  ['/* a */ b(/* c */, /* d */) */e/* */f*', '/* a */ b(/* c */, /* d */) */e/* em(/f)'],
  ['a/*/b a/*/c s/.*/d/ s/.*/e/ *f*', 'a/*/b a/*/c s/.*/d/ s/.*/e/ em(f)'],
  ['"C:\\\\a\\\\b" \\(*c*\\)\\. *d*\\.\\.', '"C:\\a\\b" (em(c)). em(d)..'],
])('%j is read as %s', (text, expected) => expect(read(text)).toBe(expected));

test.each<string[]>([
  ['if x<y and y>z at <noon>', 'plain'],
  ['<b>*a*</b>\n\n<!-- b -->', '<b>em(a)</b> / <!-- b -->'],
  ['*a* [^1]\n\n[^1]: b', 'em(a) [^1] / [^1]: b'],
  ['*a* [b]\n\n[b]: c', 'em(a) [b] / [b]: c'],
  ['![a](http://b.cd)', '!link[http://b.cd/](a)'],
  ['*a* = b[i](x) [](http://c.de)', 'em(a) = b[i](x) [](http://c.de)'],
  ['[a](</||b||/>)', '[a](</spoiler(b)/>)'],
  ['- [x] a', 'list[-]([x] a)'],
  ['```let a = 1\nb\n```', 'pre[](let a = 1\nb)'],
  ['a\n\n#\n\n>', 'plain'],
  ['a\n-\nb\n---\nc', 'a\n-\nb / hr / c'],
  ...['+', '-', '***', '-\n-', '> ---'].map((text) => [text, 'plain']),
])('markup that would draw nothing stays as typed: %j', (text, expected) =>
  expect(read(text)).toBe(expected),
);

test.each([
  ['a ||b|| c', 'a spoiler(b) c'],
  ['!! ||?||', '!! spoiler(?)'],
  ['||a **b** `||` c||', 'spoiler(a strong(b) code(||) c)'],
  ['**||a||** and ||b', 'strong(spoiler(a)) and ||b'],
  ['\\||a||', '||a||'],
  ['|||| x || y', '||spoiler( x ) y'],
  // The parser lets addresses run on to the next blank, which must not uncover the spoilers around them.
  ['||https://a.bc/d||', 'spoiler(link[https://a.bc/d](https://a.bc/d))'],
  ['||see www.a.bc.|| x', 'spoiler(see link[http://www.a.bc/](www.a.bc).) x'],
  ['||<https://a.bc/||>||', 'spoiler(link[https://a.bc/||](https://a.bc/||))'],
])('the spoilers of %j are %s', (text, expected) => expect(read(text)).toBe(expected));

test.each([
  // Some scripts set no blank behind an address.
  ['詳細はhttps://a.bc/d1をご覧ください', 'https://a.bc/d1'],
  ['看这里：https://a.bc/d，https://e.fg/h。谢谢', 'https://a.bc/d https://e.fg/h'],
  ['（https://a.bc/d） 「www.a.bc」を', 'https://a.bc/d http://www.a.bc/'],
  ['https://a.bc/d에서 www.a.bcครับ', 'https://a.bc/d http://www.a.bc/'],
  ['[**https://a.bc/**を見て', 'https://a.bc/'],
  ['https://a.bc/12を https://a.bc/d، «https://a.bc/e»', 'https://a.bc/12 https://a.bc/d https://a.bc/e'],
  [
    'https://a.bc/d❤️ www.a.bc👍🏽 https://a.bc/?q=😂',
    'https://a.bc/d http://www.a.bc/ https://a.bc/?q=%F0%9F%98%82',
  ],
  // Pages may be named in scripts without blanks, too.
  [
    'https://a.bc/東京 https://a.bc/C言語 https://a.bc/2024年',
    ['東京', 'C言語', '2024年'].map((name) => `https://a.bc/${encodeURI(name)}`).join(' '),
  ],
])('the addresses in %j lead to %s', (text, expected) => {
  expect(Array.from(read(text).matchAll(/link\[([^\]]*)/g), ([, href]) => href).join(' ')).toBe(expected);
});

test.each([
  ['@Ann Lee hi, @Ann’s @Annabel mail@Ann @ann', '<Ann Lee> hi, <Ann me>’s @Annabel mail@Ann @ann'],
  ['@Quizzy `@Ann` [to @Ann](http://a.bc)', '<Quizzy bot> code(@Ann) link[http://a.bc/](to <Ann me>)'],
  ['||@Ann||', 'spoiler(<Ann me>)'],
  ['请@Annさん、@Ann님 @AnnครับA', '请<Ann me>さん、<Ann me>님 <Ann me>ครับA'],
])('the mentions of %j are %s', (text, expected) => expect(read(text)).toBe(expected));

test.each(['*Ann*', 'Ann ~~Lee~~', '__x__ `y`', '||Z||', 'A\\*', 'a&amp;b'])(
  'somebody named %j is mentioned by that name',
  (name) => {
    const named = { userId: 'u3', name };
    expect(read(`*hi* @${name}, **@${name}** \`@${name[0]}\``, [named])).toBe(
      `em(hi) <${name}>, strong(<${name}>) code(@${name[0]})`,
    );
  },
);

test('without entries no mention is made', () => {
  expect(read('@Ann', [])).toBe('plain');
  expect(read('*a* @Ann', [])).toBe('em(a) @Ann');
});

test.each([
  'javascript:alert(1)',
  'java&#x0A;script:alert(1)',
  '\u0001javascript:alert(1)',
  'data:text/html,x',
  'file:///etc/passwd',
  'intent://x#Intent;end',
  'content://x',
  'rozerivu://session/x',
  '/relative',
])('what leads to %j is no link', (url) => expect(read(`[a *b*](<${url}>)`)).toBe(`[a em(b)](<${url}>)`));

test.each([
  ['[site](https://evil.example/x)', ''],
  ['[paypal.com](https://evil.example/x)', 'evil.example'],
  ['[log in at **PayPal**.com/login now](https://evil.example/x)', 'evil.example'],
  ['[pay\u200bpal。com](https://evil.example)', 'evil.example'],
  ['[https://a.bc](https://www.a.bc/d)', ''],
  ['[http://10.0.0.1](https://evil.example)', 'evil.example'],
  ['https://paypal.com@evil.example/x', 'evil.example'],
  ['https://paypal.com:x@evil.example', 'evil.example'],
  ['https://ben:paypal.com@evil.example', 'evil.example'],
  ['http://localhost:3000@evil.example', 'evil.example'],
  // Characters that no host may have, most of them invisible.
  ['[https://paypal.com%/x](https://evil.example)', 'evil.example'],
  ['[paypal\u{e0020}.com](https://evil.example)', 'evil.example'],
  ['[paypal\u2028\ufffc.com](https://evil.example)', 'evil.example'],
  ['https://web.example/save/https://other.example/', ''],
  ['[bücher.example](https://xn--bcher-kva.example)', ''],
  ['[README.md](https://a.bc/README.md)', ''],
  ['first.last@a.bc', ''],
  ['https://a.bc...', ''],
  ['It runs at http://localhost:3000.', ''],
  ['<http://[::1]:3000/x>', ''],
  ['http://ben:secret@nas.example/cam', ''],
  ['[[https://a.bc]](https://a.bc/d)', ''],
  ['[me@a.bc](mailto:you@evil.example)', 'evil.example'],
  ['[https://a.bc](rozerivu://invite/CODE)', 'invite'],
  ['[www.bank.rs](https://evil.example)', 'evil.example'],
  ['[bank.rs/login](https://evil.example)', 'evil.example'],
  ['[main.rs](https://a.bc/main.rs)', ''],
  // Letters of other scripts that look Latin lead to another host than it seems.
  ['https://www.р\u0430ypal.com/x', 'www.xn--ypal-43d9g.com'],
  ['https://paypal.com\u2215login.evil.example', 'paypal.xn--comlogin-0f7d.evil.example'],
  ['https://пример.рф', ''],
  ['https://сор.рф', ''],
])('%j warns of %j', (text, host) => {
  const parsed = parseMessageBody(text);
  const [block] = parsed.kind === 'md' ? parsed.blocks : [];
  const link = block?.k === 'p' ? block.kids.find((kid) => kid.k === 'link') : undefined;
  expect(link).toBeDefined();
  expect(link?.warnHost ?? '').toBe(host);
});

test.each([
  '[https://](U)[my](U)**[bank](U)**[.com/login](U)',
  'bank[.com](U)',
  'see https:[//bank](U).com',
  'my**bank**.[com](U)/login',
  'bank.com/[login](U)',
  '||bank[.com](U)||',
  'pay[pal.com](https://pal.com)',
  '[account.info](https://account.info).bank.com/login',
  '[bank.co](https://bank.co)m',
])('%j reads as one address, and warns', (text) => {
  const links = read(text.replaceAll('U', 'https://evil.example')).match(/link\[[^\]]*/g) ?? [];
  expect(links.length).toBeGreaterThan(0);
  expect(links.filter((link) => !link.includes('⚠'))).toEqual([]);
});

test.each([
  'It is [here](U).Thanks! Or [there](U).It works, (siehe [dort](U)).',
  '1.[In](U) 2.[bank.com](https://bank.com) -[bank.com](https://bank.com), -www.bank.com',
  'bank.com\n[site](U) bank.com: [site](U), bank.com,[site](U) [Apple](U)/bank.com',
  'a.b@bank.com/c.d@other.com, [bank.com](https://bank.com)/[other.com](https://other.com)',
  '詳細は[bank.com](https://bank.com)を見て。[com](U) Node[.js](U) [1](U)[2](U)',
  'docs:[bank.com](https://bank.com).',
  '[bank.com](https://bank.com)[docs](https://bank.com/docs)',
])('%j warns of nothing', (text) => {
  const shown = read(text.replaceAll('U', 'https://a.example'));
  expect(shown).toContain('link[');
  expect(shown).not.toContain('⚠');
});

test('markup made to keep the parser busy is left as typed', () => {
  const long = (piece: string) => piece.repeat(50_000 / piece.length);
  const bombs = [
    '>',
    '> ',
    '1. ',
    'a\n=\n',
    '- a\n',
    'a*',
    '[a](b) ',
    '*_~',
    '&a;',
    '|',
    '- ```\n',
    'x\n*',
    '[',
    '\\*',
  ];
  const started = performance.now();
  for (const bomb of bombs) parseMessageBody(long(bomb));
  parseMessageBody(`a|b\n-|-\n${long('|')}`);
  parseMessageBody(`[a${long('a.a-')}](http://b.c)`);
  // Each of these texts alone kept the parser busy for seconds to minutes.
  expect(performance.now() - started).toBeLessThan(10_000);
});

test('code may hold any number of delimiters', () => {
  const code = 'a[i] = *b & c;\n'.repeat(100);
  expect(read(`\`\`\`c\n${code}\`\`\``)).toBe(`pre[c](${code.trimEnd()})`);
});

test('a message that has not changed is not parsed again', () => {
  const mentions = [ann];
  const body = heldMessageBody('*a* @Ann', { mentions, selfId: 'u1' });
  expect(heldMessageBody('*a* @Ann', { mentions: [{ ...ann }], selfId: 'u1' })).toBe(body);
  expect(heldMessageBody('*a* @Ann', { mentions, selfId: 'u2' })).not.toEqual(body);
});

test.each([
  ['two long runs of stars', `a ${'*'.repeat(20_000)}b${'*'.repeat(20_000)}`],
  ['an address with an endless end', `www.example.org${')'.repeat(20_000)}`],
  ['a very long text between brackets', `[${'word '.repeat(9000)}]`],
  ['an item that goes on for a thousand lines', `1. one\n${'and on\n'.repeat(1000)}`],
  ['hundreds of lists within lists', '> - - d\n'.repeat(250)],
  ['hundreds of quotes, each of its own', '> a\n\n'.repeat(250)],
  ['thousands of tabs', `*a*${'\tb'.repeat(20_000)}`],
])('%s would keep the parser busy for too long, and stay as typed', (_, text) => {
  expect(parseMessageBody(text)).toEqual({ kind: 'plain', text });
});
