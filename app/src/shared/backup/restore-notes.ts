/** Whether someone has to read this sentence about a restore; the others report what went well. */
export const isRestoreNote = (sentence: string): boolean => /^[\w-]+ note: /.test(sentence);
