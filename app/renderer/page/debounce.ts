/** Runs the function with the latest arguments once the calls have paused. */
export function debounce<Given extends unknown[], Answer>(run: (...given: Given) => Answer, ms: number) {
  let pending: Given | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function flush(): Answer | undefined {
    clearTimeout(timer);
    const given = pending;
    pending = undefined;
    return given && run(...given);
  }
  function later(...given: Given): void {
    clearTimeout(timer);
    pending = given;
    timer = setTimeout(flush, ms);
  }
  /** `flush` runs a pending call now and returns its result. */
  return Object.assign(later, { flush });
}
