/**
 * Draws the markers of map pins into `app/assets/map-markers/`: `node scripts/draw-map-markers.mjs`.
 * All stand in a square of 64 units. Vehicles are seen from above with the nose up, people from above facing down.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import puppeteer from 'puppeteer-core';

/** Sharp at the largest marker on a screen of double density, and in a plan's picture. */
const PIXELS = 256;

/**
 * Shared by several drawings: the mirrors, the base of the beacons, the disc of `evidence` and the
 * strip across the face of `suspect`. A change here shows in all of them.
 */
const INK = '#17233a';
const RED = '#e5383b';
const GLASS = '#24344f';
const SKIN = '#f0c3a0';

/** A white edge, so that a marker stands out from map, plan and other markers. */
const edged = (drawing) => `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 64 64">
  <filter id="edge" x="0" y="0" width="64" height="64" filterUnits="userSpaceOnUse" color-interpolation-filters="sRGB">
    <feGaussianBlur in="SourceAlpha" stdDeviation="1" result="soft"/>
    <feComponentTransfer in="soft" result="wide"><feFuncA type="linear" slope="14" intercept="-0.6"/></feComponentTransfer>
    <feFlood flood-color="#fff"/><feComposite in2="wide" operator="in" result="white"/>
    <feMerge><feMergeNode in="white"/><feMergeNode in="SourceGraphic"/></feMerge>
  </filter>
  <g filter="url(#edge)" stroke-linecap="round" stroke-linejoin="round">${drawing}</g>
</svg>`;

/** What happened: a white sign on a disc. `ink` marks lines inside the sign. */
const sign = (colour, glyph) =>
  `<circle cx="32" cy="32" r="28" fill="${colour}"/><g fill="#fff" stroke="none">${glyph(colour)}</g>`;

/**
 * `fill="none"` is needed because SVG fills even an open path, and inside `sign` it would turn
 * white. The stroke given here also overrides the `stroke="none"` of that group, while the round
 * ends come from the group in `edged`. One `path` may hold several separate lines, each begun with
 * its own `M`.
 */
const line = (colour, width, path) =>
  `<path d="${path}" fill="none" stroke="${colour}" stroke-width="${width}"/>`;

/**
 * Later shapes cover earlier ones: body, hands, `front`, then `head`. The transform works from
 * right to left: it moves the centre of the head (32, 33) to the origin, enlarges by 1.28 and
 * moves it to the middle of the square. A hand at (19, 45.5) so lands at (15.36, 48). All parts
 * are therefore drawn in the coordinates before enlarging, and their strokes grow too, from 2.6 to
 * about 3.3. `head` has no default, and without it the text "undefined" would get into the
 * drawing.
 */
const person = ({
  clothes,
  head,
  front = '',
}) => `<g transform="translate(32 32) scale(1.28) translate(-32 -33)">
  <path d="M12 38c-3-9 3-17 12-18h16c9 1 15 9 12 18l-3 8a4 4 0 0 1-8-2l2-6H21l2 6a4 4 0 0 1-8 2z" fill="${clothes}"/>
  <circle cx="19" cy="45.5" r="4" fill="${SKIN}"/><circle cx="45" cy="45.5" r="4" fill="${SKIN}"/>
  ${front}${head}</g>`;

/**
 * The small triangle is the nose. Its tip at y 46.5 stands 2.5 units below the edge of the head at
 * y 44, which shows where the person faces.
 */
const face = `<circle cx="32" cy="33" r="11" fill="${SKIN}"/><path d="M30 43h4l-2 3.5z" fill="${SKIN}"/>`;
/**
 * The two flags of the arc choose the long way round over the top of the head, with a radius one
 * unit larger than that of `face`. The lower edge rises to y 30 in the middle and leaves the
 * forehead free. It has to follow `face`, which would otherwise cover it.
 */
const hair = (colour) =>
  `<path d="M20.5 36a12 12 0 1 1 23 0c-3-4-7-6-11.5-6s-8.5 2-11.5 6z" fill="${colour}"/>`;
/**
 * The order makes the shape: the crown hides the upper part of the visor, so that only a rim below
 * it shows, from y 43 to 46.5 in the middle. `badge` comes last, since the crown would cover it.
 * The face is included, so callers must not add it again.
 */
const cap = (colour, visor, badge = '') => `${face}
  <path d="M21 37c3 7 19 7 22 0l-1.5 6.500c-5 4-14 4-19 0z" fill="${visor}"/>
  <circle cx="32" cy="31" r="12" fill="${colour}"/>${badge}`;

/** A body with lights and mirrors. */
const vehicle = ({ colour, width, top = 5, bottom = 59, round = 9, over }) => {
  // Every vehicle is centred on x 32: a width of 28 reaches from 18 to 46.
  const left = 32 - width / 2;
  const right = 32 + width / 2;
  // `x` and `y` are the upper left corner. As a lamp is 6 wide, the right one starts at `right -
  // 8` to end 2 units inside the body: for a right side at 46, from 38 to 44.
  const lamp = (x, y, fill) => `<rect x="${x}" y="${y}" width="6" height="3" rx="1.5" fill="${fill}"/>`;
  // The bar of the mirrors is drawn first, so the body covers its middle and 4 units stick out on
  // each side. `over` is drawn last, on top of the paint and lamps, and has to be given.
  return `<rect x="${left - 4}" y="${top + 17}" width="${width + 8}" height="4" rx="2" fill="${INK}"/>
    <rect x="${left}" y="${top}" width="${width}" height="${bottom - top}" rx="${round}" fill="${colour}"/>
    ${lamp(left + 2, top + 2, '#fff3b0')}${lamp(right - 8, top + 2, '#fff3b0')}
    ${lamp(left + 2, bottom - 4, '#b3141c')}${lamp(right - 8, bottom - 4, '#b3141c')}${over}`;
};

/**
 * The front edge bulges forward by 2.5 units, and the rear edge is 5 units narrower than `width`.
 * For the car, 24 wide at y 22, the rear edge is 19 wide at y 30, just where its roof of width 19
 * begins. Change the numbers of both together.
 */
const windscreen = (width, y, height = 8) =>
  `<path d="M${32 - width / 2} ${y}q${width / 2} -5 ${width} 0l-2.5 ${height}h${5 - width}z" fill="${GLASS}"/>`;
/**
 * The mirror image of the windscreen: the narrow edge lies at `y`, against the roof, and the wide
 * one 5 units further back. Here too `width` is that of the wide edge.
 */
const rearWindow = (width, y) =>
  `<path d="M${32 - width / 2 + 2.5} ${y}h${width - 5}l2.5 5q${-width / 2} 3 ${-width} 0z" fill="${GLASS}"/>`;
const roof = (width, y, height, colour) =>
  `<rect x="${32 - width / 2}" y="${y}" width="${width}" height="${height}" rx="3" fill="${colour}"/>`;
/**
 * `y` is the top of the lights, and the dark base reaches one unit beyond them on each side. With
 * the default width the lights span 22 to 31 and 33 to 42, so the base shows between them. Given
 * one colour, both lights have it.
 */
const beacons = (y, left, right = left, width = 20) =>
  `<rect x="${32 - width / 2 - 1}" y="${y - 1}" width="${width + 2}" height="7" rx="2.5" fill="${INK}"/>
   <rect x="${32 - width / 2}" y="${y}" width="${width / 2 - 1}" height="5" rx="1.5" fill="${left}"/>
   <rect x="33" y="${y}" width="${width / 2 - 1}" height="5" rx="1.5" fill="${right}"/>`;

/**
 * Each key becomes the name of a PNG file, and each value is the markup that `edged` wraps. A
 * renamed or removed key leaves its old picture in the folder, as nothing here deletes files. The
 * helpers run while this object is built, so they must be defined above it.
 */
const DRAWINGS = {
  incident: `<path d="M32 58.200C26 49 13 37 13 24a19 19 0 0 1 38 0c0 13-13 25-19 34.200z" fill="${RED}"/>
    <circle cx="32" cy="24" r="7.5" fill="#fff"/>`,
  'break-enter': sign(
    '#c2410c',
    (colour) => `<path d="M29 14h17v36H29z"/><path d="M32 17l11 4v30l-11-4z" fill="${colour}"/>
      <path d="M33.5 19.500l8 3v25l-8-3z"/><circle cx="36.5" cy="34" r="1.8" fill="${colour}"/>
      ${line('#fff', 4, 'M12 33h12M19 27l6 6-6 6')}`,
  ),
  theft: sign(
    '#6d28d9',
    (
      colour,
    ) => `<path d="M10 26c7-4 15-3 22 0 7-3 15-4 22 0 1 9-4 16-11 16-5 0-8-3-11-7-3 4-6 7-11 7-7 0-12-7-11-16z"/>
      <ellipse cx="21.5" cy="32" rx="5" ry="3.5" fill="${colour}"/><ellipse cx="42.5" cy="32" rx="5" ry="3.5" fill="${colour}"/>`,
  ),
  camera: sign(
    '#0f766e',
    (colour) => `<path d="M16 19l29 8-4 14-29-8z"/><path d="M46 30l6 1.6-2.5 8-5.5-1.500z"/>
      <circle cx="20" cy="28" r="2.2" fill="${colour}"/>${line('#fff', 4, 'M27 38v9H15')}${line('#fff', 4, 'M14 42v10')}`,
  ),
  smash: sign(
    '#b45309',
    (colour) => `<path d="M33 9l4 12 11-6-5 11 13 3-12 6 8 11-13-4-2 13-7-11-10 8 3-12-14-1 11-8-8-10 13 3z"/>
      ${line(colour, 2.4, 'M32 32l-6-6M32 32l8-3M32 32l-1 9M32 32l-8 4')}`,
  ),
  evidence: sign(
    INK,
    () => `<path d="M22 15h17l8 32H14z" fill="#facc15"/><path d="M39 15l3 0 10 30-5 2z" fill="#b88a00"/>
      ${line(INK, 4, 'M35 24h-8l-2.5 15h11M26 31.500h8')}`,
  ),
  fire: sign(
    '#dc2626',
    (colour) => `<path d="M33 9c2 9 15 14 15 28a16 16 0 0 1-32 0c0-7 4-11 7-16 1 4 3 6 5 7 1-7 0-13 5-19z"/>
      <path d="M32 33c2 5 7 7 7 12a7 7 0 0 1-14 0c0-5 5-7 7-12z" fill="${colour}"/>`,
  ),
  siren: sign(
    '#1d4ed8',
    (colour) => `<path d="M20 41V33a12 12 0 0 1 24 0v8z"/><rect x="15" y="43" width="34" height="6" rx="2"/>
      ${line(colour, 2.6, 'M26 36v-3a6 6 0 0 1 5-6')}${line('#fff', 3.4, 'M32 10v5M15 17l4 4M49 17l-4 4M9 31h4M51 31h4')}`,
  ),
  note: sign(
    '#475569',
    (colour) => `<path d="M17 15h30v22L37 48H17z"/><path d="M37 48V37h10z" fill="#cbd5e1"/>
      ${line(colour, 3, 'M23 23h18M23 30h18M23 37h8')}`,
  ),
  person: person({ clothes: '#2f74b5', head: `${face}${hair('#5b3a21')}` }),
  woman: person({
    clothes: '#c02672',
    front: '<path d="M20 36c-3-10-2-21 12-21s15 11 12 21z" fill="#7a4420"/>',
    head: `${face}${hair('#8f5127')}`,
  }),
  suspect: person({
    clothes: '#8f1d22',
    head: `<path d="M32 17c9 0 14 6 14 14 0 8-6 14-14 14s-14-6-14-14c0-8 5-14 14-14z" fill="#5f1115"/>
      <path d="M22.5 36c4-4 15-4 19 0-1 5-5 7.5-9.5 7.500s-8.5-2.5-9.5-7.500z" fill="${SKIN}"/>
      <path d="M22.5 36c4-4 15-4 19 0l-1 3.500h-17z" fill="${INK}"/>`,
  }),
  guard: person({
    clothes: '#f5c400',
    front: line('#6b7280', 2.6, 'M20 21.500v14M44 21.500v14'),
    head: cap('#374151', '#111827'),
  }),
  'police-officer': person({
    clothes: '#1e3a8a',
    front: line('#93b4ff', 2.6, 'M15.5 27l5-3M48.5 27l-5-3'),
    head: cap(
      '#1e3a8a',
      '#0b1530',
      `<circle cx="32" cy="31" r="8" fill="#2f55c4"/><path d="M32 36l4 2.5-1.3 4h-5.400L28 38.500z" fill="#fbbf24"/>`,
    ),
  }),
  car: vehicle({
    colour: '#2f74b5',
    width: 28,
    over: windscreen(24, 22) + roof(19, 30, 13, '#4d92d3') + rearWindow(23, 44),
  }),
  suv: vehicle({
    colour: '#3f6b4f',
    width: 31,
    round: 7,
    over: `${windscreen(27, 19)}${roof(22, 27, 23, '#588a69')}${line('#22402e', 2, 'M22.5 29v19M41.5 29v19')}${rearWindow(26, 51)}`,
  }),
  'pickup-truck': vehicle({
    colour: '#a3541f',
    width: 30,
    round: 6,
    over: `${windscreen(26, 18)}${roof(21, 26, 7, '#c97536')}
      <rect x="20" y="36" width="24" height="19" rx="2" fill="#4a2711"/>${line('#7a4018', 1.6, 'M26 38v15M32 38v15M38 38v15')}`,
  }),
  'guard-vehicle': vehicle({
    colour: '#e5e7eb',
    width: 28,
    over: `<path d="M18 12h28v6H18z" fill="#374151"/>${windscreen(24, 22)}${roof(19, 30, 13, '#f8fafc')}${beacons(33, '#f59e0b')}
      ${rearWindow(23, 44)}<path d="M18 52h28v3H18z" fill="#374151"/>`,
  }),
  'police-vehicle': vehicle({
    colour: '#1e3a8a',
    width: 29,
    over: `${windscreen(25, 22)}<path d="M17.5 29h4v15h-4zM42.5 29h4v15h-4z" fill="#fff"/>
      ${roof(20, 30, 13, '#fff')}${beacons(33, '#ef233c', '#2f7bff')}${rearWindow(24, 44)}`,
  }),
  ambulance: vehicle({
    colour: '#f8fafc',
    width: 31,
    top: 4,
    bottom: 60,
    round: 5,
    over: `${windscreen(27, 13)}${beacons(22, '#2f7bff')}<path d="M16.5 30h4v26h-4zM43.5 30h4v26h-4z" fill="#f97316"/>
      <rect x="23" y="34" width="18" height="18" rx="3" fill="#15803d"/><path d="M30 37h4v4h4v4h-4v4h-4v-4h-4v-4h4z" fill="#fff"/>`,
  }),
  'fire-truck': vehicle({
    colour: '#d11f26',
    width: 30,
    top: 3,
    bottom: 61,
    round: 4,
    over: `${windscreen(26, 10, 7)}${beacons(18, '#2f7bff')}<rect x="20" y="27" width="24" height="30" rx="2" fill="#9e1218"/>
      ${line('#f1f5f9', 2.4, 'M27 27v30M37 27v30M27 31h10M27 37h10M27 43h10M27 49h10M27 55h10')}`,
  }),
  'direction-arrow': `<path d="M32 9l19 41-19-10-19 10z" fill="#ef4444"/>`,
};

/**
 * Found from the place of this script, so the working directory doesn't matter. The slash at the
 * end is needed, because the file names are simply appended.
 */
const folder = fileURLToPath(new URL('../app/assets/map-markers/', import.meta.url));
await mkdir(folder, { recursive: true });
/**
 * `puppeteer-core` brings no browser of its own, so one must be installed. Chromium refuses to
 * start as root with its sandbox on, hence the argument.
 */
const browser = await puppeteer.launch({
  executablePath: process.env.KESTRUNE_BROWSER ?? '/usr/bin/chromium',
  args: ['--no-sandbox'],
});
const page = await browser.newPage();
// The SVG has no size of its own and fills the width of the page, so 64 units become 256 pixels, 4
// for each unit. The screenshot takes just this area.
await page.setViewport({ width: PIXELS, height: PIXELS });
// One after another, because all drawings share one page and each replaces the content of the
// last.
for (const [name, drawing] of Object.entries(DRAWINGS)) {
  // The browser's own margin would shift the drawing out of the picture, and an inline SVG would
  // leave room for a line of text below it.
  await page.setContent(`<style>body { margin: 0 } svg { display: block }</style>${edged(drawing)}`);
  // Without `omitBackground` the corners around a marker would be white instead of transparent.
  await writeFile(`${folder}${name}.png`, await page.screenshot({ omitBackground: true }));
}
// A browser left open would keep the script from ending.
await browser.close();
