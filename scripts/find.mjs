/** `npm run find WORDS` lists the exports and documented methods whose path, name or comment holds all the words. */
import { readdirSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = fileURLToPath(new URL('..', import.meta.url));
/** An export, a method, or any other beginning of a line, each with the comment before it. */
const DECLARATION =
  /(?:\/\*\*((?:(?!\*\/).)*)\*\/\s*)?^(?:export (?:async )?(?:function\*?|const|class|interface|type) (\w+)| {2,4}(\w+)(?:: )?(?:<.*?>)?\(|\w)/gms;
const words = process.argv.slice(2).map((word) => word.toLowerCase());
const countIn = (text) => words.filter((word) => text.toLowerCase().includes(word)).length;

function findIn(file) {
  const declarations = readFileSync(join(root, file), 'utf8').matchAll(DECLARATION);
  return [...declarations].flatMap(({ 1: comment, 2: exported, 3: method = '', index }) => {
    const name = exported ?? method;
    const text = comment?.replace(/\s*\n\s*\* ?/g, ' ').trim() ?? '';
    // A comment at the top tells what the whole file is for.
    const isListed = exported || (text && (method || index === 0));
    if (!isListed || countIn(`${file.replace(/^app\/(src\/)?/, '')} ${name} ${text}`) < words.length)
      return [];
    const firstSentence = text.replace(/(?<=\.) .*/, '');
    return { rank: countIn(`${basename(file)} ${name}`), line: `${file}  ${name}  ${firstSentence}` };
  });
}

const files = ['app', 'tests'].flatMap((folder) =>
  readdirSync(join(root, folder), { recursive: true }).map(
    (file) => `${folder}/${file.replaceAll('\\', '/')}`,
  ),
);
const found = files.filter((file) => /(?<!\.test)\.ts$/.test(file)).flatMap(findIn);
for (const { line } of found.sort((one, other) => other.rank - one.rank)) console.log(line);
