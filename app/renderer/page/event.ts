/** A moment that modules wait for. One that fails keeps none of the others from hearing of it. */
export function createMoment<Details extends unknown[] = []>() {
  const listeners: ((...details: Details) => void)[] = [];
  return {
    on(listener: (...details: Details) => void): void {
      listeners.push(listener);
    },
    happen(...details: Details): void {
      for (const listener of listeners) {
        try {
          listener(...details);
        } catch (error) {
          reportError(error);
        }
      }
    },
  };
}
