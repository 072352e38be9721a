/**
 * Holds the note templates as plain data, one list for each pane of notes, with no code of its own
 * beyond a small helper. The template menu draws a pane's list in the order it has here and later
 * finds the chosen template by its id in the same list. `buildTemplateHtml` then turns the
 * sections into headings, prompts and empty lines for the answers. A pane's name is the key that
 * ties these steps together: the catalogue and the menu's `EDITOR_IDS` are both records over this
 * union, so a new pane doesn't compile until both have an entry for it.
 */
export type NotePane = 'intake' | 'investigation' | 'conclusion' | 'statement';

/**
 * Holds wording only. Markup, the colons behind the prompts and the facts of a case are added when
 * the template is built, so a text here can change without touching the code that inserts it.
 */
export interface NoteTemplate {
  /**
   * Unique within its pane, not across the catalogue: each pane has a template called `standard`.
   * A lookup therefore needs the pane as well. The id travels through the menu row's
   * `data-notes-template-id` attribute and is compared as a string on its way back.
   */
  readonly id: string;
  /** Consecutive templates of one group share a heading in the menu. */
  readonly group?: string;
  /**
   * Shown in bold in the menu row. It isn't written into the note, so a heading that the note
   * needs must stand in `sections`.
   */
  readonly title: string;
  /**
   * The small text below the title, likewise for the menu alone.
   */
  readonly description: string;
  /**
   * Written into the note in this order. Each prompt becomes a line of its own with an empty line
   * below it; a section without prompts gets one empty line below its heading. So `Report` with
   * its two prompts makes 1 + 2 × 2 = 5 blocks, and `Next Steps` makes 2. Prompts are not keys and
   * may repeat, as `Question` and `Answer` do in the interview.
   */
  readonly sections: readonly { readonly heading: string; readonly prompts: readonly string[] }[];
}

/**
 * The rest parameter makes `prompts` an empty array when only a heading is given, not undefined,
 * so the builder can test its length without a check. Write prompts without a colon at the end, as
 * the builder adds one.
 */
const section = (heading: string, ...prompts: readonly string[]) => ({ heading, prompts });

/** Prompts are open and neutral: a template must never suggest an answer. */
export const TEMPLATE_CATALOGUE: Readonly<Record<NotePane, readonly NoteTemplate[]>> = {
  intake: [
    {
      id: 'standard',
      group: 'General',
      title: 'First report',
      description: 'Who reported what, and what was done at once.',
      sections: [
        section('Report', 'Reported by, and how to reach them', 'When and how it was received'),
        section('Incident', 'What was reported', 'When and where', 'People involved'),
        section('First Response', 'Action taken', 'Evidence secured', 'Who was notified'),
        section('Next Steps'),
      ],
    },
    {
      id: 'theft',
      group: 'By incident',
      title: 'Theft or damage',
      description: 'The property, the time window and who had access.',
      sections: [
        section('Property', 'Description, serial numbers and value', 'Owner'),
        section('Time Window', 'Last seen intact, and by whom', 'Discovered, and by whom'),
        section('Scene', 'Signs of entry', 'Who had access', 'Cameras, alarms and access logs to preserve'),
        section('Next Steps'),
      ],
    },
    {
      id: 'complaint',
      group: 'By incident',
      title: 'Complaint about conduct',
      description: 'The allegation, those involved and interim measures.',
      sections: [
        section('Allegation', 'In the words of the complainant', 'Dates and places', 'Policy that may apply'),
        section('People', 'Subject of the complaint', 'Witnesses named'),
        section('Safeguards', 'Risk to people or evidence', 'Interim measures', 'Conflicts of interest'),
        section('Next Steps'),
      ],
    },
  ],
  investigation: [
    {
      id: 'standard',
      group: 'Planning',
      title: 'Investigation plan',
      description: 'Questions to answer and lines of enquiry.',
      sections: [
        section('Scope', 'Questions to answer', 'Facts established so far'),
        section('Lines of Enquiry', 'People to interview', 'Records to obtain', 'Other explanations to test'),
        section('Deadlines', 'Evidence that may be overwritten or lost', 'Next review'),
      ],
    },
    {
      id: 'progress',
      group: 'Work done',
      title: 'Progress entry',
      description: 'One step, its result and the decision that follows.',
      sections: [
        section('Progress', 'Date, time and investigator', 'Action', 'Result', 'Decision and reason'),
      ],
    },
    {
      id: 'scene',
      group: 'Work done',
      title: 'Scene visit',
      description: 'Conditions, observations and what was collected.',
      sections: [
        section(
          'Scene Visit',
          'Place, arrival and departure',
          'People present',
          'Changes since the incident',
        ),
        section('Observations'),
        section('Collected', 'Items and where they were found', 'Photographs and measurements'),
      ],
    },
    {
      id: 'video',
      group: 'Work done',
      title: 'Video review',
      description: 'Source, clock difference and what can be seen.',
      sections: [
        section('Recording', 'Camera and evidence reference', 'Period reviewed', 'Difference from true time'),
        section('Observations', 'What can be seen, with times', 'Gaps and blind spots'),
      ],
    },
  ],
  conclusion: [
    {
      id: 'standard',
      title: 'Findings and outcome',
      description: 'What was established, on what evidence, and what follows.',
      sections: [
        section('Summary'),
        section('Findings', 'Facts established, with their evidence', 'What remains uncertain'),
        section('Outcome', 'Action taken', 'Loss and recovery'),
        section('Recommendations'),
      ],
    },
    {
      id: 'unresolved',
      title: 'Closed without a finding',
      description: 'Why the work ends, and what would reopen it.',
      sections: [
        section('Enquiries Made'),
        section('Decision', 'Reason for closing', 'What would reopen the case', 'Who was informed'),
      ],
    },
    {
      id: 'referred',
      title: 'Referral',
      description: 'Handed to the police or another authority.',
      sections: [
        section('Summary'),
        section('Referral', 'Authority, contact and reference', 'Date and reason', 'Material handed over'),
        section('Follow-up'),
      ],
    },
  ],
  statement: [
    {
      id: 'standard',
      group: 'Own account',
      title: 'Witness account',
      description: 'What the person saw and heard, in their own words.',
      sections: [
        section('Background', 'Who I am and why I was there'),
        section('Account', 'What happened, in order', 'People and vehicles I noticed'),
        section('Conditions', 'Distance, light and anything in the way'),
        section('Anything Else'),
      ],
    },
    {
      id: 'complainant',
      group: 'Own account',
      title: 'Complainant or victim account',
      description: 'The events and their effect.',
      sections: [
        section('Account', 'What happened, in order', 'Who else was present or was told'),
        section('Effect', 'Injury, loss or damage', 'Records I can provide'),
        section('Anything Else'),
      ],
    },
    {
      id: 'interview',
      group: 'Interview',
      title: 'Questions and answers',
      description: 'An interview, recorded as it was spoken.',
      sections: [
        section('Opening', 'People present', 'Purpose and rights, as explained'),
        section('Interview', 'Question', 'Answer', 'Question', 'Answer'),
        section('Closing', 'Additions or corrections', 'Breaks and end time'),
      ],
    },
  ],
};
