/** An event that modules listen to. A listener that throws is reported and doesn't stop the others. */
export function createEvent<Details extends unknown[] = []>() {
  const listeners: ((...details: Details) => void)[] = [];
  return {
    on(listener: (...details: Details) => void): void {
      listeners.push(listener);
    },
    emit(...details: Details): void {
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
