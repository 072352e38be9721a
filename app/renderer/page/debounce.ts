/** Runs the function once no call has come for a while, with what the last call gave. */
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
  /** `flush` runs a waiting call now and answers what it answers. */
  return Object.assign(later, { flush });
}
