/** The clocks of a time zone, which are put forward in spring and back in autumn. */
export interface ZoneClock {
  /** In milliseconds east of UTC. */
  offsetAt(instant: number): number;
  /**
   * The instants at which the clocks show this time, which is given in milliseconds as if they stood at UTC: none for an
   * hour that they leave out, two for one that they repeat.
   */
  instantsOf(wallTime: number): readonly number[];
}

const DAY_MS = 86_400_000;
/** Clocks are only changed at a full quarter of an hour. */
const QUARTER_MS = 900_000;

/** `timeZone` is a name such as "Europe/Berlin". */
export function createZoneClock(timeZone: string): ZoneClock {
  const format = new Intl.DateTimeFormat('en-US', { timeZone, timeZoneName: 'longOffset' });
  const offsets = new Map<number, number>();

  /** To ask the formatter for each row of a log would take minutes. */
  function offsetAt(instant: number): number {
    const quarter = Math.floor(instant / QUARTER_MS);
    let offset = offsets.get(quarter);
    if (offset === undefined) {
      offset = readOffset(format.format(quarter * QUARTER_MS));
      offsets.set(quarter, offset);
    }
    return offset;
  }

  return {
    offsetAt,
    instantsOf(wallTime) {
      const around = [offsetAt(wallTime - DAY_MS), offsetAt(wallTime + DAY_MS)] as const;
      if (around[0] === around[1]) return [wallTime - around[0]];
      return around
        .map((offset) => wallTime - offset)
        .filter((instant) => instant + offsetAt(instant) === wallTime)
        .sort((one, other) => one - other);
    },
  };
}

/** Whether the clocks of both zones have shown the same time all year. */
export function haveSameTime(one: string, other: string): boolean {
  if (one === other) return true;
  const clocks = [one, other].map(createZoneClock);
  const now = Date.now();
  return Array.from({ length: 53 }, (_, week) => now - week * 7 * DAY_MS).every(
    (instant) => clocks[0]?.offsetAt(instant) === clocks[1]?.offsetAt(instant),
  );
}

/** Reads the end of "1/15/2024, GMT-03:30". UTC itself is just "GMT". */
function readOffset(text: string): number {
  const [, sign, hours, minutes, seconds = 0] = /([+-])(\d\d):(\d\d)(?::(\d\d))?$/.exec(text) ?? [];
  if (!sign) return 0;
  return Number(`${sign}1`) * (Number(hours) * 3600 + Number(minutes) * 60 + Number(seconds)) * 1000;
}
