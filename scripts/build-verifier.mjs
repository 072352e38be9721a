/** Builds `verify_integrity.html`, the page that every export package carries, as one self-contained file. */
import { createHash } from 'node:crypto';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { build } from 'esbuild';

export async function buildVerifierPage(root, outfile) {
  async function bundle(entry, options) {
    // With `write: false` esbuild keeps the result in memory, and the only output of the one entry
    // is returned as text.
    const common = { absWorkingDir: root, entryPoints: [entry], bundle: true, write: false };
    return (await build({ ...common, ...options })).outputFiles[0].text;
  }
  const [page, logo, script, style] = await Promise.all([
    readFile(join(root, 'app/verifier/page.html'), 'utf8'),
    readFile(join(root, 'app/assets/qel-logo-full.svg'), 'utf8'),
    // Not minified, so that a recipient can read what the page does.
    bundle('app/verifier/main.ts', { format: 'iife', target: 'es2020' }),
    bundle('app/verifier/page.css', { minify: true, loader: { '.woff2': 'dataurl' } }),
  ]);
  // The browser runs the inline script only if its text has exactly this hash. Even a line break
  // added between the tags in `slots.script` would block it.
  const scriptHash = createHash('sha256').update(script).digest('base64');
  const policy = `default-src 'none'; script-src 'sha256-${scriptHash}'; style-src 'unsafe-inline'; font-src data:; img-src data:`;
  const slots = {
    policy: `<meta http-equiv="Content-Security-Policy" content="${policy}">`,
    logo,
    style: `<style>${style}</style>`,
    script: `<script>${script}</script>`,
  };
  // A function supplies the replacement because `replace` would expand patterns such as `$&` in a
  // plain string, and a bundled script may contain them.
  await writeFile(
    outfile,
    page.replace(/<!-- slot: (\w+) -->/g, (_comment, name) => slots[name]),
  );
}
