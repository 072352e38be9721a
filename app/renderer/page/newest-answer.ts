/**
 * For requests that are repeated, such as the pages of a list: only the answer to the newest one is drawn, and only
 * while the page is about the same thing. `follow` is `followCase`, or `followSession` for what belongs to no case.
 */
export function createNewestAnswer(follow: () => () => boolean) {
  let newest: Promise<unknown> | undefined;
  return {
    /** Calls `show` or `fail`, unless the answer comes too late. Returns whether `show` was called. */
    draw<Answer>(
      request: Promise<Answer>,
      show: (answer: Answer) => void,
      fail: (error: unknown) => void,
    ): Promise<boolean> {
      newest = request;
      const isSame = follow();
      const isCurrent = () => newest === request && isSame();
      return request.then(
        (answer) => {
          const isWanted = isCurrent();
          if (isWanted) show(answer);
          return isWanted;
        },
        (error) => {
          if (isCurrent()) fail(error);
          return false;
        },
      );
    },
    /** The answer that is under way is no longer wanted. */
    drop(): void {
      newest = undefined;
    },
  };
}
