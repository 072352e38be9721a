/** What is named already and has no answer yet. This list only shrinks: remove a name when you build it. */
export const NOT_BUILT_YET: Readonly<Record<'channels' | 'markup' | 'operations', readonly string[]>> = {
  channels: [],
  markup: [],
  operations: [],
};
