/**
 * Builds a long statement text out of one paragraph: nine sections, each with a heading, an empty
 * line, five paragraphs and a list, so 45 paragraphs in all.
 */
const PARAGRAPH =
  '<p>I was on the night round at the east gate when a white van stopped beside the loading dock. Two men got out. ' +
  'One of them carried <b>a long metal bar</b>, and the other stayed by the open side door and looked up and down ' +
  'Harbour Road. I called the control room at once and stayed where I could see them without being seen.</p>';

/** A statement text that prints on five pages. */
export const FIVE_PAGES =
  `<h2>What I saw</h2><div><br></div>${PARAGRAPH.repeat(5)}<ul><li>A white van</li><li>Two men</li></ul>`.repeat(
    9,
  );
