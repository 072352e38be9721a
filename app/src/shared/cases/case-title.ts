/** Stored for a case that is created without a title, and shown for one whose title was emptied. */
export const UNTITLED_CASE = 'Untitled Case';

export const shownCaseTitle = ({ title }: { readonly title: string }): string => title || UNTITLED_CASE;
