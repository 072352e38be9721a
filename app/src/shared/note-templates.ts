const MARKER_ATTRIBUTE = 'data-note-template-scaffold';
const MARKED_SPAN = new RegExp(
  `<span(?=\\s)[^<>]*?[\\s"']${MARKER_ATTRIBUTE}\\s*=\\s*(?:"1"|'1'|1)(?=\\s|/?>)[^<>]*>`,
  'gi',
);

/** A single pass, even with many unclosed tags: a note may be long and malformed. */
function replaceBetween(
  html: string,
  opening: RegExp,
  closing: RegExp,
  replacementOf: (content: string) => string,
): string {
  let result = '';
  let done = 0;
  for (const { 0: start, index } of html.matchAll(opening)) {
    if (index < done) continue;
    closing.lastIndex = index + start.length;
    const end = closing.exec(html);
    if (!end) break;
    result += html.slice(done, index) + replacementOf(html.slice(index + start.length, end.index));
    done = end.index + end[0].length;
  }
  return result + html.slice(done);
}

const replaceGuideText = (html: string, replacementOf: (content: string) => string): string =>
  replaceBetween(html, MARKED_SPAN, /<\/span\s*>/gi, replacementOf);

const stripTemplateScaffoldContent = (html: string | null | undefined): string =>
  replaceGuideText(html ?? '', () => '');

const unwrapTemplateScaffoldSpans = (html: string | null | undefined): string =>
  replaceGuideText(html ?? '', (content) => content);

/** Whether anybody has written something into a conclusion. */
function hasSubstantiveConclusion(html: string | null | undefined): boolean {
  const written = replaceBetween(stripTemplateScaffoldContent(html), /<!--/g, /-->/g, () => '');
  const text = replaceBetween(written, /<(?!>)/g, />/g, () => ' ').replace(/&nbsp;|&#160;|&#xa0;/gi, ' ');
  return /[^\s\u200b-\u200d]/.test(text);
}

/** Template prompts are wrapped in marked spans, so that they don't count as the user's text. */
export const QelNoteTemplateScaffold = Object.freeze({
  MARKER_ATTRIBUTE,
  stripTemplateScaffoldContent,
  unwrapTemplateScaffoldSpans,
  hasSubstantiveConclusion,
});
