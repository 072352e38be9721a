/*
 * Turns a graph of records and relationships into a printed PDF. One input object feeds two
 * builders, and the printer gets both results: the HTML document and the render options. The HTML
 * waits for a diagram job that draws the nodes and edges, and puts a table of the edges after the
 * drawing. The counts of records left out decide the wording, so that a partial graph isn't
 * described as whole. With a scope of cases, headers and inventory also tell of those cases and
 * their classifications.
 */
import type { Connections } from '../../../db/graph/connections.ts';
import type { GraphData, GraphEdge, GraphNode } from '../../../shared/graph/graph-data.ts';
import { type Content, type Html, html, trustedHtml } from '../../../shared/reports/html.ts';
import { countOf } from '../../../shared/text.ts';
import { readId, readText } from '../../../shared/values/read.ts';
import {
  buildExportHeaderHtml,
  buildLongPdfDocument,
  buildStandardPdfFooterTemplate,
  formatPdfLocalDateTime,
} from '../../reports/export-style.ts';
import { MAX_TAGGED_ROWS, type PdfPrinter, type PdfRenderOptions } from '../../reports/pdf-printer.ts';
import { buildPdfTable, type PdfColumn } from '../../reports/pdf-table.ts';
import { EDGE_STYLES } from './diagram.ts';
import { runDiagramJob } from './diagram-jobs.ts';
import { NODE_STYLES } from './node-styles.ts';

export interface CaseInfo {
  readonly caseNo: string;
  readonly title: string;
  readonly classificationLabel: string;
}

interface OmittedRecords {
  readonly ofOtherTypes: number;
  readonly hidden: number;
}

export interface LinkAnalysisPdfInput {
  readonly graph: GraphData;
  /** How many records of its cases the graph leaves out, as the page does. */
  readonly omittedRecords?: OmittedRecords;
  /** Where the page shows the nodes. They are only hints, and may be anything. */
  readonly nodePositions: unknown;
  /**
   * Gives the eyebrow, title and classification of both headers and of the footer, even where a
   * scope lists several cases.
   */
  readonly caseInfo: CaseInfo;
  /** The cases of a document that spans several. */
  readonly scope?: readonly CaseInfo[] | undefined;
  /** All cases, for such a document: a match may lead into one that isn't in the scope. */
  readonly cases?: Connections['cases'];
  readonly generatedBy: string;
  readonly generatedAt: Date;
  /**
   * Goes to the diagram job alone; the building of the tables doesn't look at it.
   */
  readonly signal: AbortSignal;
}

/** What the document says of its completeness. */
const WHOLE_GRAPH = {
  noRecords: 'No linked records are available for this case.',
  noRelationships: 'No relationships are recorded for this case.',
  describeInventory: (cases: string) =>
    `This appendix lists every relationship returned by QEL for ${cases} at export time.`,
};
/**
 * Typed after the other wording, so a sentence added to one must be added to both. The same code
 * can then read either.
 */
const PART_OF_GRAPH: typeof WHOLE_GRAPH = {
  noRecords: 'All records are left out.',
  noRelationships: 'There are no relationships between the records shown.',
  describeInventory: (cases) =>
    `This appendix lists only relationships between the records shown, not every relationship of ${cases}.`,
};

/**
 * A count of 0 is falsy and is filtered out, so 2 of other types and 0 hidden give one phrase
 * without "and". With both at 0 the sentence says that all records are shown.
 */
function describeRecords(shown: number, { ofOtherTypes, hidden }: OmittedRecords): string {
  const omitted = [
    ofOtherTypes && `${countOf(ofOtherTypes, 'record')} of other types`,
    hidden && countOf(hidden, 'hidden record'),
  ].filter(Boolean);
  return omitted.length
    ? `${countOf(shown, 'record')} shown; ${omitted.join(' and ')} left out.`
    : `All ${shown} records in this scope are shown.`;
}

/** The document of one case names no record of another: that one may be secret. */
function describeLinksOut(nodes: readonly GraphNode[]): string {
  const links = nodes.flatMap(({ manualCrossCaseLinks = [] }) => manualCrossCaseLinks);
  // One link may hang on several nodes of the graph, so distinct ids are counted, not entries.
  const count = new Set(links.map(({ linkId }) => linkId)).size;
  // The text begins with a space because it is appended directly to the sentence before it, and is
  // empty when there is nothing to tell.
  return count
    ? ` ${countOf(count, 'added link')} to records outside this case ${count === 1 ? 'is' : 'are'} not listed.`
    : '';
}

/** More cases are listed with the inventory, or the header would take the diagram's room. */
const MAX_CASES_IN_HEADER = 4;

/**
 * The first page is a column of fixed height. Header, figures and legend take what they need and
 * the diagram gets the rest, so each further header line makes the drawing smaller, down to 95mm.
 * The rules for caption, marker and relation are for text inside the drawn SVG, where their pixels
 * are units of its view box.
 */
const CSS = `
.graph-page { display: flex; flex-direction: column; height: 178mm; }
.graph-page .export-header { flex: none; }
.figures { display: flex; gap: 18pt; }
.figures b { margin-right: 4pt; color: #0f3b76; font-size: 12pt; }
.figures span { color: var(--exp-ink-muted); font-size: 7pt; letter-spacing: 0.05em; text-transform: uppercase; }
.diagram { flex: 1; min-height: 95mm; margin: 4pt 0; border-block: 0.75pt solid var(--exp-border); }
.diagram svg { display: block; width: 100%; height: 100%; }
.diagram text { text-anchor: middle; }
.diagram .export-empty { border: 0; }
.caption { font-size: 13px; fill: var(--exp-ink); }
.caption.case { font-weight: 600; }
.marker { font-size: 11px; font-weight: 700; }
.relation { font-size: 12px; }
.legend { color: var(--exp-ink-soft); font-size: 7.5pt; }
.legend svg { width: 24px; height: 6px; margin: 0 3pt 1pt 0; }
.legend span { margin-right: 10pt; white-space: nowrap; }
.inventory { break-before: page; }
.inventory p { margin-bottom: 8pt; color: var(--exp-ink-soft); }
.stored { color: var(--exp-ink-muted); font-size: 7pt; }
`;

/**
 * The HTML is awaited first, so a diagram job that fails or is aborted rejects here before
 * anything is printed.
 */
export const printLinkAnalysisPdf = async (
  printer: Pick<PdfPrinter, 'printHtml'>,
  input: LinkAnalysisPdfInput,
): Promise<Buffer> =>
  printer.printHtml(await buildLinkAnalysisPdfHtml(input), buildLinkAnalysisPdfRenderOptions(input));

/** The diagram on one page, then a list of every relationship. */
export async function buildLinkAnalysisPdfHtml(input: LinkAnalysisPdfInput): Promise<Html> {
  const { graph, nodePositions, caseInfo, scope, generatedBy, generatedAt, signal } = input;
  const { nodes, edges } = graph;
  const { omittedRecords = { ofOtherTypes: 0, hidden: 0 } } = input;
  // One record left out, of either kind, is enough for the partial wording. Without counts from
  // the caller both are 0 and the graph passes for whole.
  const words = omittedRecords.ofOtherTypes + omittedRecords.hidden ? PART_OF_GRAPH : WHOLE_GRAPH;
  // Record data and the notes of edges aren't handed to the job; the inventory reads them from the
  // graph itself.
  const content = {
    nodes: nodes.map(({ id, type, label }) => ({ id, type, label })),
    edges: edges.map(({ source, target, type, label }) => ({ source, target, type, label })),
    nodePositions,
  };
  // An empty graph starts no job. Both outcomes are markup in a string, which is why the body
  // inserts them with trustedHtml rather than as text.
  const diagram = nodes.length
    ? await runDiagramJob('drawDiagram', content, { signal })
    : `<p class="export-empty">${words.noRecords}</p>`;
  // Both sections call this, so the inventory repeats the case number and classifications of the
  // first page. Title, extra subtitle lines and the first meta line are what differ.
  const header = (title: string, subtitleLines: readonly Content[], meta: string) =>
    buildExportHeaderHtml({
      title,
      eyebrow: caseInfo.caseNo,
      subtitleLines: [
        caseInfo.title,
        scope && html`Included cases: ${describeCases(scope)}`,
        ...subtitleLines,
      ],
      classificationLabel: caseInfo.classificationLabel,
      metaLines: [meta, ...describeClassifications(scope ?? [])],
      layout: 'recon',
    });

  const figures = [
    [nodes.length, 'Records'],
    [edges.length, 'Relationships'],
    [nodes.length, 'Records in diagram'],
  ] as const;
  // The inventory begins on a new page through its CSS. Its table of included cases appears
  // whenever a scope is given, and must stay: the header's shortened lines send the reader there.
  const body = html`<section class="graph-page">
      ${header(
        'Link Analysis',
        [generatedBy && html`Exported by ${generatedBy}`],
        `Generated ${formatPdfLocalDateTime(generatedAt)}`,
      )}
      <div class="figures">${figures.map(([count, label]) => html`<div><b>${count}</b><span>${label}</span></div>`)}</div>
      <div class="diagram">${trustedHtml(diagram)}</div>
      <div class="legend">
        ${sample('recorded', 'Recorded relationship')}${sample('added', 'Added link')}${sample('possible', 'Possible match')}
        ${describeRecords(nodes.length, omittedRecords)} Positions are fitted for print; overlapping labels are separated. Full relationship details follow. Possible matches are investigative leads, not proof of identity.
      </div>
    </section>
    <section class="inventory">
      ${header('Relationship Inventory', [], countOf(edges.length, 'recorded relationship'))}
      <p>${words.describeInventory(scope ? 'the selected cases' : 'this case')}${describeLinksOut(nodes)} Possible matches identify shared recorded values for investigator review and do not establish identity.</p>
      ${scope && html`<h2 class="export-section-title">Included Cases</h2>${buildPdfTable(CASE_COLUMNS, scope)}<h2 class="export-section-title">Relationships</h2>`}
      ${edges.length ? buildInventory(graph, input.cases) : html`<div class="export-empty">${words.noRelationships}</div>`}
    </section>`;
  return buildLongPdfDocument({ title: html`${caseInfo.caseNo} Link Analysis`, css: CSS, body });
}

/**
 * Tagging depends on the number of edges, as each is a row of the inventory. Rows of the case
 * table don't count towards the limit.
 */
const buildLinkAnalysisPdfRenderOptions = ({
  caseInfo,
  graph,
}: Pick<LinkAnalysisPdfInput, 'caseInfo' | 'graph'>): PdfRenderOptions => ({
  landscape: true,
  footerTemplate: buildStandardPdfFooterTemplate({
    left: html`${caseInfo.caseNo} · Link Analysis`,
    right: caseInfo.classificationLabel,
  }),
  isTagged: graph.edges.length <= MAX_TAGGED_ROWS,
});

/**
 * Reads the same EDGE_STYLES that the diagram module exports, so a changed colour or dash reaches
 * the legend too. The view box of 24 by 6 equals the size in the CSS, so a unit is a pixel. The
 * arrowhead of an added link has its tip at 24,3 and its back edge from 18,0 to 18,6.
 */
function sample(kind: keyof typeof EDGE_STYLES, label: string): Html {
  const { colour, width, dashes } = EDGE_STYLES[kind];
  return html`<span><svg viewBox="0 0 24 6"><path d="M0 3H24" stroke="${colour}" stroke-width="${width}" stroke-dasharray="${dashes}"/>${kind === 'added' && html`<path d="M24 3l-6-3v6z" fill="${colour}"/>`}</svg>${label}</span>`;
}

/**
 * Four cases are named one by one; five become "5, listed with the Relationship Inventory".
 */
const describeCases = (scope: readonly CaseInfo[]): string =>
  scope.length > MAX_CASES_IN_HEADER
    ? `${scope.length}, listed with the Relationship Inventory`
    : scope.map(({ caseNo }) => caseNo).join(', ');

/**
 * Shortens in steps, to at most four lines: a line per case, then a line per classification with
 * its number of cases, then the first three classifications and a remainder. An empty scope gives
 * no lines.
 */
function describeClassifications(scope: readonly CaseInfo[]): string[] {
  if (scope.length <= MAX_CASES_IN_HEADER) {
    return scope.map(({ caseNo, classificationLabel }) => `${caseNo} (${classificationLabel})`);
  }
  // Groups keep the order in which their classifications first occur in the scope.
  const lines = [...Map.groupBy(scope, ({ classificationLabel }) => classificationLabel)].map(
    ([label, cases]) => `${label}: ${countOf(cases.length, 'case')}`,
  );
  if (lines.length <= MAX_CASES_IN_HEADER) return lines;
  // One line is kept free for the remainder. Six classifications give three lines and "+3 more";
  // since at least five get here, the remainder is 2 or more and its plural holds.
  const shown = lines.slice(0, MAX_CASES_IN_HEADER - 1);
  return [
    ...shown,
    `+${lines.length - shown.length} more classifications, listed with the Relationship Inventory`,
  ];
}

/**
 * The widths add up to 100, as do those of the inventory's columns; widening one column means
 * narrowing another.
 */
const CASE_COLUMNS: readonly PdfColumn<CaseInfo>[] = [
  { title: 'Case', width: 24, cell: ({ caseNo }) => caseNo },
  { title: 'Title', width: 54, cell: ({ title }) => title },
  { title: 'Classification', width: 22, cell: ({ classificationLabel }) => classificationLabel },
];

/**
 * Makes one row per edge, in the order of the graph, and finds both ends by id in a map instead of
 * searching the nodes for each cell.
 */
function buildInventory({ nodes, edges }: GraphData, cases: LinkAnalysisPdfInput['cases']): Html {
  const byId = new Map(nodes.map((node) => [node.id, node]));
  // Both ends of an edge must be nodes of the same graph. The cast takes that for granted, and the
  // cells read the type and data of the result at once.
  const end = (id: string) => byId.get(id) as GraphNode;
  const columns: readonly PdfColumn<GraphEdge>[] = [
    { title: 'Source', width: 22, cell: ({ source }) => nameRecord(end(source)) },
    { title: 'Source type', width: 11, cell: ({ source }) => NODE_STYLES[end(source).type].label },
    { title: 'Relationship', width: 18, cell: ({ label }) => label || 'linked' },
    { title: 'Target', width: 22, cell: ({ target }) => nameRecord(end(target)) },
    { title: 'Target type', width: 11, cell: ({ target }) => NODE_STYLES[end(target).type].label },
    {
      title: 'Notes',
      width: 16,
      // Case numbers are added under the notes only if the caller gave the cases, as for a
      // document that spans several.
      cell: (edge) => [edge.notes, cases && nameCases(end(edge.source), end(edge.target), cases)],
    },
  ];
  return buildPdfTable(columns, edges);
}

/** The cases of two records: across cases, names alone don't say whom a relationship is about. */
function nameCases(source: GraphNode, target: GraphNode, cases: Connections['cases']): Content {
  const caseNoOf = ({ type, data }: GraphNode) =>
    type === 'tag' ? undefined : cases.get(readId(data.case_id))?.caseNo; // Many cases carry a tag.
  const [from, to] = [caseNoOf(source), caseNoOf(target)];
  // Two known, different numbers are both written, each with its side. Otherwise one number is
  // enough: a file of C-1 with a tag gives just C-1, as the tag has none. An edge that starts at a
  // case gets no such single line.
  if (from && to && from !== to) return html`<div>Source: ${from}</div><div>Target: ${to}</div>`;
  return source.type !== 'case' && html`<div>${from || to}</div>`;
}

/**
 * A file or evidence whose stored name differs from its original name gets the stored one on a
 * second line, so that it can be found in the workspace. Stored "a1.pdf" for original "scan.pdf"
 * shows it; equal names or no stored name leave just the label.
 */
function nameRecord({ type, label, data }: GraphNode): Content {
  const storedName = readText(data.stored_name);
  const isRenamed = ['file', 'evidence'].includes(type) && storedName !== readText(data.original_name);
  return isRenamed && storedName
    ? html`${label}<div class="stored">Workspace stored name: ${storedName}</div>`
    : label;
}
