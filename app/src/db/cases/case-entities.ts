/*
 * Offers the stored assets, people, places and alarms of a case through one object. Adding,
 * updating and removing go to createPartyOperations, which is set up once per kind with its
 * statements, its converters between rows and records, and hooks for what is special about that
 * kind. Lists take a shorter path: they run a prepared statement and map its rows with the same
 * record converter. Everything shares the database and statements of the unit passed in, and a
 * change to an asset also rewrites the loss record of its case.
 */
import { SHORT_NAMES } from '../../shared/cases/namesakes.ts';
import type { CaseAlarm, CaseAsset, CasePerson, CasePlace } from '../../shared/cases/parties.ts';
import { createMapLinks } from '../maps/map-links.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { readCaseLossImpact, refuseNegative } from './loss-impact.ts';
import { createPartyOperations, type PartyOperations } from './party-operations.ts';
import { alarmRecord, assetRecord, personRecord, placeRecord } from './party-records.ts';
import { alarmValues, assetValues, personValues, placeValues } from './party-values.ts';

interface ListOptions {
  /** When false, parties carry only a flag that they have a photo. */
  readonly includePhotos?: boolean;
}

/** The parties of a case that have tables of their own. */
export interface CaseEntities {
  listCaseAssets(caseId: number, options?: ListOptions): CaseAsset[];
  /**
   * The signatures are taken from PartyOperations, so the four kinds can't drift apart and a
   * change there reaches callers of each kind.
   */
  readonly addCaseAsset: PartyOperations['add'];
  readonly updateCaseAsset: PartyOperations['update'];
  readonly removeCaseAsset: PartyOperations['remove'];

  listCasePeople(caseId: number, options?: ListOptions): CasePerson[];
  readonly addCasePerson: PartyOperations['add'];
  readonly updateCasePerson: PartyOperations['update'];
  readonly removeCasePerson: PartyOperations['remove'];

  /**
   * Places take no list options, since they have a single list statement and no variant without
   * photos.
   */
  listCasePlaces(caseId: number): CasePlace[];
  readonly addCasePlace: PartyOperations['add'];
  readonly updateCasePlace: PartyOperations['update'];
  readonly removeCasePlace: PartyOperations['remove'];

  listCaseAlarms(caseId: number, options?: ListOptions): CaseAlarm[];
  readonly addCaseAlarm: PartyOperations['add'];
  readonly updateCaseAlarm: PartyOperations['update'];
  readonly removeCaseAlarm: PartyOperations['remove'];
}

export function createCaseEntities(unit: CaseUnit): CaseEntities {
  const { db, statements } = unit;
  // One hook is handed to all four kinds. It is taken off its object here, so it must work without
  // `this`.
  const { keepRecordNames: beforeRemoval } = createMapLinks(unit);
  // The placeholders are filled by position: the JSON text first, then the case id. The whole
  // column is overwritten, so the text must contain the parts that did not change as well.
  const setLossImpact = db.prepare<[json: string, caseId: number]>(
    'UPDATE cases SET loss_impact_json = ? WHERE id = ?',
  );

  const assets = createPartyOperations(unit, {
    noun: 'Asset',
    idKey: 'assetId',
    list: 'assets',
    linkType: 'asset',
    statements: {
      get: statements.stmtGetCaseAsset,
      insert: statements.stmtInsertCaseAsset,
      update: statements.stmtUpdateCaseAsset,
      remove: statements.stmtDeleteCaseAsset,
    },
    toRecord: assetRecord,
    toValues: assetValues,
    beforeRemoval,
    // Throws on a negative value and so stops the change. It must return the input, because the
    // operations go on with what `accept` gives back.
    accept(given) {
      refuseNegative(given.value);
      return given;
    },
    nameOf: ({ name }) => name,
    // An emptied name would leave the log entry without a subject, so the name from before the
    // update stands in: changing “Laptop” to '' is logged as “Asset updated: Laptop”.
    nameOfUpdated: ({ name }, before) => name || before.name,
    // Reads the loss record anew from the database, so it has to run once the asset row has
    // changed. With assets worth 0.1 and 0.2 it stores an assetCalc of 0.3 beside the other
    // entries.
    afterChange: (caseId) => setLossImpact.run(JSON.stringify(readCaseLossImpact(db, caseId)), caseId),
  });
  const people = createPartyOperations(unit, {
    noun: 'Person',
    idKey: 'personId',
    list: 'people',
    linkType: 'person',
    statements: {
      get: statements.stmtGetCasePerson,
      insert: statements.stmtInsertCasePerson,
      update: statements.stmtUpdateCasePerson,
      remove: statements.stmtDeleteCasePerson,
    },
    toRecord: personRecord,
    toValues: personValues,
    beforeRemoval,
    // The columns are renamed because SHORT_NAMES.people expects the field names of the shared
    // record. Place rows need no such step and are passed on as they are.
    nameOf: ({ first_name, last_name }) => SHORT_NAMES.people({ firstName: first_name, lastName: last_name }),
  });
  // Links store a place under the type 'address'. With another linkType, removing a place would no
  // longer find its links.
  const places = createPartyOperations(unit, {
    noun: 'Place',
    idKey: 'placeId',
    list: 'places',
    linkType: 'address',
    statements: {
      get: statements.stmtGetCasePlace,
      insert: statements.stmtInsertCasePlace,
      update: statements.stmtUpdateCasePlace,
      remove: statements.stmtDeleteCasePlace,
    },
    toRecord: placeRecord,
    toValues: placeValues,
    beforeRemoval,
    nameOf: SHORT_NAMES.places,
  });
  // The audit log says “Alarm/device”, by way of auditNoun. The `accept` hook strips photo keys
  // from the input, so a photo sent with an addition or an update is ignored without an error.
  const alarms = createPartyOperations(unit, {
    noun: 'Alarm',
    auditNoun: 'Alarm/device',
    idKey: 'alarmId',
    list: 'alarms',
    linkType: 'alarm',
    statements: {
      get: statements.stmtGetCaseAlarm,
      insert: statements.stmtInsertCaseAlarm,
      update: statements.stmtUpdateCaseAlarm,
      remove: statements.stmtDeleteCaseAlarm,
    },
    toRecord: alarmRecord,
    toValues: alarmValues,
    beforeRemoval,
    accept: withoutPhoto,
    nameOf: ({ device_name }) => device_name,
    // Leaves the message at “Alarm/device updated”; the device is named in the metadata of the
    // entry instead.
    nameOfUpdated: () => '',
  });

  // The operations are handed out as bare functions, so they must not use `this`.
  return {
    listCaseAssets: listWith(
      assetRecord,
      statements.stmtListCaseAssets,
      statements.stmtListCaseAssetsWithoutPhotos,
    ),
    addCaseAsset: assets.add,
    updateCaseAsset: assets.update,
    removeCaseAsset: assets.remove,

    listCasePeople: listWith(
      personRecord,
      statements.stmtListCasePeople,
      statements.stmtListCasePeopleWithoutPhotos,
    ),
    addCasePerson: people.add,
    updateCasePerson: people.update,
    removeCasePerson: people.remove,

    listCasePlaces: (caseId) => statements.stmtListCasePlaces.all(caseId).map(placeRecord),
    addCasePlace: places.add,
    updateCasePlace: places.update,
    removeCasePlace: places.remove,

    listCaseAlarms: listWith(
      alarmRecord,
      statements.stmtListCaseAlarms,
      statements.stmtListCaseAlarmsWithoutPhotos,
    ),
    addCaseAlarm: alarms.add,
    updateCaseAlarm: alarms.update,
    removeCaseAlarm: alarms.remove,
  };
}

/**
 * The one method of a prepared statement that listWith needs.
 */
interface Rows<Row> {
  all(caseId: number): Row[];
}

/**
 * Builds a list method from a converter and two statements, and picks the statement at each call;
 * without options, photos are included. NoInfer makes the converter alone decide the row type, so
 * a statement with unsuitable rows fails to compile. As `map` also passes the index, a converter
 * must not take an optional second parameter.
 */
const listWith =
  <Row, Listed>(
    toRecord: (row: Row) => Listed,
    whole: Rows<NoInfer<Row>>,
    withoutPhotos: Rows<NoInfer<Row>>,
  ) =>
  (caseId: number, { includePhotos = true }: ListOptions = {}): Listed[] =>
    (includePhotos ? whole : withoutPhotos).all(caseId).map(toRecord);

/** The photo of an alarm or device may be set only through the photo intake, which verifies the file. */
const withoutPhoto = (given: Readonly<Record<string, unknown>>) =>
  Object.fromEntries(Object.entries(given).filter(([key]) => !/^(hasPhoto|photo(Original\w+)?)$/.test(key)));
