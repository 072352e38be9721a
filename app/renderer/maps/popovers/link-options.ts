/*
 * Turns the records of a case into labelled groups of options for linking a pin. Each kind of
 * record supplies a small reader for its id and label, and one shared helper adds the type and the
 * namesake numbers and drops rows without an id. Groups that end up empty are left out, so each
 * group returned has at least one option.
 */
import type { CaseBundle } from '../../../src/shared/cases/case-bundle.ts';
import { LIST_OF_TYPE, numberParties, withNumber } from '../../../src/shared/cases/namesakes.ts';
import { getEvidenceCode } from '../../../src/shared/evidence/item-types.ts';
import type { MapLinkType } from '../../../src/shared/maps/map-items.ts';
import { readText } from '../../../src/shared/values/read.ts';
import { surnameFirst } from '../../cases/case-snapshot.ts';

export interface MapLinkOption {
  readonly type: MapLinkType;
  readonly id: string;
  /** As the host names the record, too. */
  readonly label: string;
  /** What the user should know before choosing it. */
  readonly remark?: string;
}

export interface MapLinkGroup {
  readonly label: string;
  readonly options: readonly MapLinkOption[];
}

/**
 * Empty parts are dropped before joining, so a missing city leaves no doubled separator: 'Elm St',
 * '' and 'ON' give 'Elm St, ON'.
 */
const joined = (separator: string, ...parts: readonly unknown[]): string =>
  parts.map(readText).filter(Boolean).join(separator);

/** The numbers of namesakes among the records of one type. The name of an item begins with a number of its own. */
export const numberRecords = (type: MapLinkType, records: readonly object[]): readonly string[] =>
  type === 'evidence' ? [] : numberParties(LIST_OF_TYPE[type], records);

/** The records of a case that a pin can stand for. */
export function getMapLinkGroups({ case: record, evidence }: CaseBundle): readonly MapLinkGroup[] {
  // Sorts a copy, because sort would reorder the bundle's own array. Stolen assets come first, and
  // the rest keep their order since the sort is stable.
  const assets = [...record.assets].sort((one, other) => Number(other.isStolen) - Number(one.isStolen));
  const groupOf = <Row extends object>(
    label: string,
    type: MapLinkType,
    rows: readonly Row[],
    read: (row: Row, position: number) => Omit<MapLinkOption, 'type'>,
  ): MapLinkGroup => {
    // Numbers are worked out over all rows, in the order in which they are mapped below, so that
    // the same index fits both lists.
    const numbers = numberRecords(type, rows);
    const options = rows.map((row, index) => {
      // Positions count from 1 and serve the fallback names, as in 'Person 2' for a second row
      // without a name.
      const option = read(row, index + 1);
      // For evidence the list of numbers is empty, so withNumber receives undefined.
      return { type, ...option, label: withNumber(option.label, numbers[index]) };
    });
    // Filtering comes last, as dropping rows earlier would shift the indexes. An organization
    // without an _qelEntityId has the id '' and goes here.
    return { label, options: options.filter(({ id }) => id) };
  };
  return [
    groupOf('People', 'person', record.people, (person, n) => ({
      id: String(person.id),
      label: surnameFirst(person) || `Person ${n}`,
    })),
    groupOf('Assets', 'asset', assets, ({ id, name, assetNumber, isStolen }, n) => ({
      id: String(id),
      label: name || assetNumber || `Asset ${n}`,
      ...(isStolen && { remark: 'Stolen - ' }),
    })),
    groupOf('Places', 'place', record.places, ({ id, street, city, province }, n) => ({
      id: String(id),
      label: joined(', ', street, city, province) || `Place ${n}`,
    })),
    groupOf('Organizations', 'organization', record.orgs, ({ _qelEntityId, name, organization }, n) => ({
      id: _qelEntityId ?? '',
      label: readText(name) || readText(organization) || `Organization ${n}`,
    })),
    groupOf('Devices', 'device', record.alarms, ({ id, deviceName, deviceIdentifier }, n) => ({
      id: String(id),
      label: deviceName || deviceIdentifier || `Device ${n}`,
    })),
    groupOf('Vehicles', 'vehicle', record.vehicles, ({ _qelEntityId, year, make, model, plate }, n) => ({
      id: _qelEntityId,
      label: joined(' ', year, make, model, plate) || `Vehicle ${n}`,
    })),
    groupOf('Evidence', 'evidence', evidence, ({ id, originalName, storedName }) => ({
      id: String(id),
      label: `${getEvidenceCode({ id })} ${originalName || storedName || 'Evidence'}`,
    })),
  ].filter(({ options }) => options.length);
}
