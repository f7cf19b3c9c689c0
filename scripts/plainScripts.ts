import { readFileSync } from 'node:fs';
import { posix, resolve } from 'node:path';
import { normalizePath, type Plugin } from 'vite';

/** A module's path as the build names it: with forward slashes on every system. */
const inProject = (path: string) => normalizePath(resolve(import.meta.dirname, '..', path));

const LOADER = inProject('src/platform/startup/scriptLoader.js');
const GUARD = inProject('src/platform/startup/firstScriptGuard.js');

/** What everybody who is signed in waits for. It becomes one script, with all that it imports. */
const SIGNED_IN = [
  'src/phone/phone.ts',
  'src/state/secretCopy.ts',
  'src/ui/emoji/picker/emojiStore.ts',
  'src/app/lazyScreens.tsx',
].map(inProject);

/**
 * Code that must not get into the `signedIn` script by an import: phones would compile and run it before they show the
 * list of conversations.
 */
const NOT_SIGNED_IN = /\/src\/ui\/(thread|time|community\/home)\/|\/(micromark|lottie-web|highlight\.js)\//;

/** The views that people open first. Their script is loaded while the first screen is on show. */
const OPENED = 'src/app/shell/views/opened.ts';

/**
 * The scripts of the first screens. `index`, named after the page, has all that is imported at the start. Each of the
 * others has its modules with all that they import, except for what an earlier one has.
 */
const FIRST_SCRIPTS = [
  { name: 'index', tags: ['$initial' as const] },
  { name: 'signedIn', test: (id: string) => SIGNED_IN.includes(id) },
  { name: 'opened', test: (id: string) => id === inProject(OPENED) },
];

/**
 * What media need only when they are opened or sent. It shares a script with cryptography that each phone loads soon
 * after its start: later, the host may have only newer scripts, and some browsers keep no files.
 */
const FOR_MEDIA = { name: 'forMedia', test: /\/(bulkWork|sendKeys|reserveDone)\.ts$/ };

/**
 * A first line by which Chromium compiles all functions of a script at once and caches them. Otherwise it caches only
 * those that ran during the start, and compiles a thousand others each time.
 */
const COMPILED_WHOLE = '//# allFunctionsCalledOnLoad\n';

/**
 * Builds the app as plain scripts instead of modules, because browsers cache their compiled code; see
 * `src/platform/startup/scriptLoader.js`.
 */
export const plainScripts = (): Plugin => ({
  name: 'plain-scripts',
  apply: 'build',
  config: () => ({
    // Plain scripts have no `import.meta`. Its `url` is only the base for addresses that start with a slash, so the
    // page's own will do.
    define: { 'import.meta.url': 'location.href', 'import.meta.resolve': 'undefined' },
    build: {
      cssCodeSplit: false,
      rolldownOptions: {
        output: {
          format: 'cjs',
          strict: true,
          codeSplitting: { groups: [...FIRST_SCRIPTS, FOR_MEDIA] },
          banner({ isEntry, fileName, imports }) {
            const ids = [fileName, ...imports].map((name) => `./${posix.basename(name)}`);
            const loader = isEntry ? readFileSync(LOADER, 'utf8') : '';
            // The parentheses tell browsers that the function runs at once: otherwise they would read it twice.
            return `${loader}defineScript(${JSON.stringify(ids)}, ((exports, require) => {`;
          },
          footer: '}));',
          postBanner: ({ name }) => (FIRST_SCRIPTS.some((one) => one.name === name) ? COMPILED_WHOLE : ''),
        },
      },
    },
  }),
  renderChunk(code) {
    // The bundler writes an `import()` as `Promise.resolve().then(() => require("./name.js"))`. If it is of a CommonJS
    // package, there is a call around `require`. The script has to be loaded first.
    const late = /Promise\.resolve\(\)\.then\((?=\(\) => [^)]*\brequire\((".*?")\))/g;
    return { code: code.replace(late, 'require.load($1).then('), map: null };
  },
  generateBundle(_, bundle) {
    const chunks = Object.values(bundle).filter((file) => file.type === 'chunk');
    const scriptOf = (name: string) =>
      chunks.find((chunk) => chunk.name === name) ?? this.error(`The script ${name} is missing`);
    for (const { name } of FIRST_SCRIPTS) scriptOf(name);
    // Imports come first in the list, so the last one is what somebody imported.
    const late = scriptOf('signedIn').moduleIds.findLast((id) => NOT_SIGNED_IN.test(id));
    if (late) this.error(`The list of conversations would wait for ${late}: import it late, as ${OPENED} is`);
    // The bundler puts its own helpers into a further script. They come in the first one's file, so that nobody waits
    // for two.
    const first = scriptOf('index');
    for (const { fileName, code } of chunks.filter(({ fileName }) => first.imports.includes(fileName))) {
      first.code += `\n${code}`;
      delete bundle[fileName];
    }
    // Without the closing brace, it is a syntax error: if a host cut it off, none of it runs, and the page loads again.
    first.code = `${first.code.replace(COMPILED_WHOLE, '$&{')}}`;
  },
  transformIndexHtml: {
    order: 'post',
    handler(html, { bundle = {} }) {
      // The page contains the styles: a file of their own could be missing while a host is being updated.
      const styles = Object.values(bundle).find(({ fileName }) => fileName.endsWith('.css'));
      if (styles?.type !== 'asset') throw new Error('The styles are missing');
      delete bundle[styles.fileName];
      return {
        html: html
          .replace(/<script type="module"( crossorigin)?/g, '<script defer')
          .replace(/<link rel="stylesheet".*?>/, () => `<style>${styles.source}</style>`),
        tags: [{ tag: 'script', children: readFileSync(GUARD, 'utf8'), injectTo: 'head' }],
      };
    },
  },
});
