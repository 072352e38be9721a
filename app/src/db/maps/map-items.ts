/*
 * Lists, adds, changes and removes the items drawn in one workspace of a case. Each write is a
 * callback for changeMap, which supplies the workspace and the time and gets back a result, with
 * an audit message and its data if something changed. Adding and updating both build their columns
 * through drawnValues, from a blank item or from the stored row, so they share the rules of each
 * type. An update first compares the item with what its user had seen, then merges the note,
 * resolves the link and writes the row.
 */
import { isDeepStrictEqual } from 'node:util';
import type { MapItem, MapPoint, MapWorkspace } from '../../shared/cases/map-records.ts';
import { type MergeOutcome, reconcileTexts } from '../../shared/cases/note-merge.ts';
import { QelError } from '../../shared/errors.ts';
import { MAP_ITEM_COLOR } from '../../shared/maps/map-items.ts';
import { excerptAt } from '../../shared/text.ts';
import { readId, readNumber, readRecord, readText } from '../../shared/values/read.ts';
import { describeEdits, describeFields, isAsShown } from '../concurrent-edits.ts';
import { readJsonList } from '../json-columns.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { withExcerpts } from '../workstream/audit-log.ts';
import { mapItemRecord } from './map-item-record.ts';
import {
  flagToStore,
  normalizeMapIconSize,
  normalizeMapItemType,
  normalizeMapMotionDelay,
  normalizeMapMotionSpeed,
  normalizeMapPathPoints,
  storedFlag,
  validateMapFovState,
} from './map-item-values.ts';
import { createMapLinks, type MapLinkedEntity } from './map-links.ts';
import type { MapItemColumns, MapItemRow } from './map-statements.ts';
import type { ChangeMap, MapWorkspaces } from './map-workspaces.ts';

/** Without a workspace id, each works on the case's first workspace. */
export interface MapItems {
  /** In the order in which they were drawn, each with the present name of its record. */
  listMapItems(caseId: number, workspaceId?: string | null): MapItem[];
  /** `payload` is a `NewMapItem`. Returns the item's id. */
  addMapItem(caseId: number, payload: unknown, actor: string): number;
  /** `patch` is a `MapItemPatch`: members that it lacks stay as they are. Returns the texts that the host may word. */
  updateMapItem(
    caseId: number,
    itemId: number,
    patch: unknown,
    actor: string,
  ): MergeOutcome & Pick<MapItem, 'note' | 'linkedEntityLabel'>;
  /** Returns false when the workspace has no such item. */
  removeMapItem(caseId: number, itemId: number, actor: string, workspaceId?: string | null): boolean;
}

type Given = Readonly<Record<string, unknown>>;
type Values = Omit<MapItemColumns, 'updated_at'>;

/** What a user has typed into a long note is told by its change. */
const MAX_FORMER_NOTE = 500;

/**
 * Stands for the stored row of an item that does not exist yet: drawnValues takes from here what a
 * payload lacks.
 */
const BLANK: Values = {
  item_type: 'pin',
  label: '',
  icon_key: '',
  icon_size: 'medium',
  note: '',
  color: MAP_ITEM_COLOR,
  lat: null,
  lng: null,
  lat2: null,
  lng2: null,
  radius_m: null,
  place_id: null,
  category: '',
  weight: null,
  source_ref: '',
  path_points_json: null,
  fov_angle_deg: null,
  motion_path_id: null,
  motion_speed: null,
  motion_delay_ms: null,
  linked_entity_type: null,
  linked_entity_id: null,
  linked_entity_label: null,
  drawn_on_map: null,
};

/**
 * The three columns are cleared together, so that no speed or delay stays behind without a path.
 */
const NO_MOTION = { motion_path_id: null, motion_speed: null, motion_delay_ms: null } as const;

/**
 * The label is stored beside the id because it is what listMapItems shows when the record has no
 * present name.
 */
const linkColumns = (link: MapLinkedEntity | null) => ({
  linked_entity_type: link?.type ?? null,
  linked_entity_id: link?.id ?? null,
  linked_entity_label: link?.label ?? null,
});

export function createMapItems(
  unit: CaseUnit,
  { requireMapWorkspace }: Pick<MapWorkspaces, 'requireMapWorkspace'>,
  changeMap: ChangeMap,
): MapItems {
  const { statements } = unit;
  const { resolveMapLinkedEntity, readRecordNames } = createMapLinks(unit);

  // Item, case and workspace must all match, so the id of an item in another workspace of the same
  // case finds nothing.
  const findItem = ({ id, caseId }: MapWorkspace, itemId: number): MapItemRow | undefined =>
    statements.stmtGetMapItemWorkspace.get(itemId, caseId, id);

  // Passes when there is no path id. An unknown id, one from another workspace and one of an item
  // that is not a path all get the same refusal.
  function assertFollowsPath(workspace: MapWorkspace, pathId: number | null): void {
    if (pathId && findItem(workspace, pathId)?.item_type !== 'path') {
      throw new Error('Linked playback path not found in this case');
    }
  }

  /** Stops the pins that follow a path. Returns their number. */
  const unlinkPins = ({ id, caseId }: MapWorkspace, pathId: number, now: string): number =>
    statements.stmtClearMapMotionLinksWorkspace.run({
      case_id: caseId,
      workspace_id: id,
      motion_path_id: pathId,
      updated_at: now,
    }).changes;

  /** An unlinked pin leaves its place, too, and so does one that changes from a place to another record. */
  function changedLink(caseId: number, given: Given, stored: Values, type: string): Partial<Values> {
    if (type !== 'pin') return { ...linkColumns(null), place_id: null };
    // A lacking member keeps the stored link, whereas one that resolves to no record clears it.
    if (!('linkedEntity' in given)) return {};
    const link = resolveMapLinkedEntity(caseId, given.linkedEntity);
    if (link?.type === 'place') return { ...linkColumns(link), place_id: Number(link.id) };
    // A pin that goes from place 5 to person 1 loses its place_id. One that goes from a person to
    // an asset keeps the place_id it has.
    const leavesPlace = !link || stored.linked_entity_type === 'place';
    return { ...linkColumns(link), ...(leavesPlace && { place_id: null }) };
  }

  return {
    listMapItems(caseId, workspaceId) {
      const { id } = requireMapWorkspace(caseId, workspaceId);
      const nameOf = readRecordNames(caseId);
      return statements.stmtListMapItemsWorkspace.all(caseId, id).map((row) => {
        const item = mapItemRecord(row);
        const name = nameOf(item.linkedEntityType, item.linkedEntityId);
        // Only undefined falls back to the stored label. An empty name would replace it.
        return name === undefined ? item : { ...item, linkedEntityLabel: name };
      });
    },

    addMapItem: (caseId, payload, actor) => {
      const given = readRecord(payload);
      return changeMap(caseId, readText(given.workspaceId), actor, (workspace, now) => {
        const type = normalizeMapItemType(given.type);
        // Tests for null and not for truth, since 0 is a valid coordinate. A path needs no
        // position of its own, as its points give it one.
        const isPlaced = readNumber(given.lat) !== null && readNumber(given.lng) !== null;
        if (type !== 'path' && !isPlaced) throw new Error('Map item coordinates required');
        const link = type === 'pin' ? resolveMapLinkedEntity(caseId, given.linkedEntity) : null;
        // The order of the spreads matters: the ends of a path replace the position from the
        // payload. With lat 80 in the payload and 200 points from (1, 0) to (1, 99.5), the row
        // gets lat 1, lng 0, lat2 1 and lng2 99.5.
        const values = {
          ...drawnValues(given, BLANK, type),
          ...(type === 'path' && endsOf(normalizeMapPathPoints(given.pathPoints))),
          ...linkColumns(link),
        };
        // By now drawnValues has dropped the motion of anything but a pin, so a new circle with a
        // motionPathId is stored without it and not refused. The check must come before the
        // insert.
        assertFollowsPath(workspace, values.motion_path_id);
        const { lastInsertRowid } = statements.stmtInsertMapItemWorkspace.run({
          ...values,
          case_id: caseId,
          workspace_id: workspace.id,
          created_by: actor,
          created_at: now,
          updated_at: now,
        });
        // The driver types this id as a number or a bigint, while item ids are numbers here.
        const itemId = Number(lastInsertRowid);
        return {
          result: itemId,
          message: describe(`Map ${type} added`, values.label),
          meta: withExcerpts({
            workspaceId: workspace.id,
            itemId,
            itemType: type,
            ...auditedValues(values),
            linkedEntity: link,
            ...writtenFields(values),
          }),
        };
      });
    },

    updateMapItem: (caseId, itemId, patch, actor) => {
      // The expected members tell what the user had on screen. They are split off so that they
      // don't count as edits in the audit data.
      const { expectedNote, expectedLabel, expectedPlace, ...sent } = readRecord(patch);
      return changeMap(caseId, readText(sent.workspaceId), actor, (workspace, now) => {
        const stored = findItem(workspace, itemId);
        if (!stored) throw new QelError('QEL_MAP_ITEM_NOT_FOUND', 'Map item not found');
        // Only builds the error, which the callers throw. The predicate picks the audit rows that
        // concern this item.
        const refuse = (what: string) =>
          unit.changedMeanwhile(
            caseId,
            what,
            ({ category, meta }) => category === 'Maps' && meta.itemId === itemId,
          );
        const [label, before] = [stored.label ?? '', readText(expectedLabel ?? stored.label)];
        // With “Exit” expected and “Peter Lund” stored, sending “Exit B” is refused. Sending
        // “Peter Lund” passes, since both users then want the same label.
        if ('label' in sent && label !== before && label !== readText(sent.label)) {
          throw refuse(`“${before}” is now “${label}”`);
        }
        // The row is turned into a record first because expectedPlace uses the record's names,
        // such as radiusM.
        if (!isAsShown({ ...mapItemRecord(stored) }, readRecord(expectedPlace))) {
          throw refuse(`“${label}” has been moved`);
        }
        // Keeps what another user has written into the note since this one began.
        const merged =
          'note' in sent &&
          reconcileTexts(readText(expectedNote ?? stored.note), readText(stored.note), readText(sent.note));
        // From here on the merged note replaces the one sent, for the row and the audit data
        // alike. With “n” expected, “n, theirs” stored and “mine, n” sent, each part on its own
        // line, it holds “mine, n, theirs”.
        const given = merged ? { ...sent, note: merged.text } : sent;
        // The fallback to the stored type is not checked against the known types, so an item of
        // type “star” can still get a new note.
        const type = normalizeMapItemType(given.type, stored.item_type);
        if ('pathPoints' in given && type !== 'path') throw new Error('Only map paths can store path points');
        // Only a path that the patch names is looked up. If the patch merely turns a following pin
        // into a circle, nothing is refused and drawnValues clears the motion.
        if (readId(given.motionPathId)) {
          if (type !== 'pin') throw new Error('Only map pins can follow playback paths');
          assertFollowsPath(workspace, readId(given.motionPathId));
        }
        // Later spreads win, so a place_id from changedLink overrides a placeId in the patch, and
        // for items other than pins it is null.
        const values = {
          ...stored,
          ...drawnValues(given, stored, type),
          ...changedLink(caseId, given, stored, type),
        };
        // Goes back to the caller because the stored texts can differ from the patch: the note
        // after a merge, the label after its record was looked up.
        const result = {
          note: values.note ?? '',
          linkedEntityLabel: values.linked_entity_label ?? '',
          hasConflict: merged ? merged.hasConflict : false,
        };
        // Columns that the patch leaves alone are copies of the stored ones, so equality means
        // that nothing changed. Returning here keeps updated_at as it was and hands on no audit
        // message.
        if (isDeepStrictEqual(values, stored)) return { result }; // Such as after a blank behind the note.
        statements.stmtUpdateMapItemWorkspace.run({ ...values, workspace_id: workspace.id, updated_at: now });
        // Pins can't follow an item that is no longer a path. They are released while the audit
        // data is built below, which notes their number, such as 2 for two followers.
        const isPathNoMore = stored.item_type === 'path' && type !== 'path';
        return {
          result,
          message: describe('Map item updated', readText(given.label) || stored.label),
          meta: withExcerpts({
            workspaceId: workspace.id,
            itemId,
            before: { ...stored, note: excerptAt(stored.note ?? '', 0, MAX_FORMER_NOTE) },
            ...(given.linkedEntity !== undefined &&
              values.linked_entity_label && { linkedTo: values.linked_entity_label }),
            ...describeEdits(given, auditedRecord(stored), auditedRecord(values), [
              ...Object.keys(given),
              'linkedTo',
            ]),
            ...(isPathNoMore && { unlinkedPins: unlinkPins(workspace, itemId, now) }),
          }),
        };
      });
    },

    removeMapItem: (caseId, itemId, actor, workspaceId) =>
      changeMap(caseId, workspaceId, actor, (workspace, now) => {
        const stored = findItem(workspace, itemId);
        // Removing an item twice is no error: the second call ends here with false and hands on no
        // message.
        if (!stored) return { result: false };
        // The pins are released before the delete, so that none points to a path that is gone.
        const unlinkedPins = stored.item_type === 'path' ? unlinkPins(workspace, itemId, now) : 0;
        statements.stmtDeleteMapItemWorkspace.run(itemId, caseId, workspace.id);
        const { item_type: itemType, label } = stored;
        return {
          result: true,
          message: describe(`Map ${itemType || 'item'} removed`, label),
          meta: withExcerpts({
            workspaceId: workspace.id,
            itemId,
            itemType,
            label,
            unlinkedPins,
            ...writtenFields(stored),
          }),
        };
      }),
  };
}

const describe = (event: string, label: string | null): string => (label ? `${event}: ${label}` : event);

/** What an item of this type holds after a change, apart from its link. Throws for what only other types can hold. */
function drawnValues(given: Given, stored: Values, type: string): Values {
  // Asks whether the member is there, not whether it has a value: an empty label overwrites the
  // stored one, a lacking label keeps it.
  const text = (member: string, kept: string | null) => (member in given ? readText(given[member]) : kept);
  // A member that is present but can't be read as a number clears the column: a radiusM of “wide”
  // is stored as null.
  const number = (member: string, kept: number | null) =>
    member in given ? readNumber(given[member]) : kept;
  // The mere presence of iconSize is refused, so a circle with an iconSize of null throws. An
  // empty aperture passes for every type.
  if ('iconSize' in given && type !== 'pin') throw new Error('Only map pins can set an icon size');
  if (readText(given.fovAngleDeg) && type !== 'fov') {
    throw new Error('Only field of view map items can store an aperture');
  }
  // A position can't be taken away. A field of view has rules of its own for that.
  const placed = (member: string, kept: number | null) =>
    type === 'fov' ? number(member, kept) : (readNumber(given[member]) ?? kept);
  // If an arrow's patch has null for both lat and lat2, lat stays and lat2 is cleared. For a field
  // of view the null lat gets through, and validateMapFovState then throws.
  const position = {
    lat: placed('lat', stored.lat),
    lng: placed('lng', stored.lng),
    lat2: number('lat2', stored.lat2),
    lng2: number('lng2', stored.lng2),
  };
  // The points of a path are checked again on every change, even of its label alone. A pin that
  // becomes a path without points has null here, which is refused as fewer than 2 points.
  const points = 'pathPoints' in given ? given.pathPoints : stored.path_points_json;
  // A new aperture is brought into the limits, so 200 becomes 180 and 3 becomes 5. A stored one
  // outside them throws, as clamping it would silently change what was drawn.
  const [angle, clamp] = 'fovAngleDeg' in given ? [given.fovAngleDeg, true] : [stored.fov_angle_deg, false];
  return {
    ...stored,
    ...position,
    item_type: type,
    label: text('label', stored.label),
    icon_key: text('iconKey', stored.icon_key),
    icon_size: 'iconSize' in given ? normalizeMapIconSize(given.iconSize) : stored.icon_size,
    note: text('note', stored.note),
    color: text('color', stored.color) || MAP_ITEM_COLOR,
    radius_m: number('radiusM', stored.radius_m),
    place_id: number('placeId', stored.place_id),
    category: text('category', stored.category),
    weight: number('weight', stored.weight),
    source_ref: text('sourceRef', stored.source_ref),
    path_points_json: type === 'path' ? JSON.stringify(normalizeMapPathPoints(points)) : null,
    drawn_on_map: 'drawnOnMap' in given ? flagToStore(given.drawnOnMap) : stored.drawn_on_map,
    fov_angle_deg: type === 'fov' ? validateMapFovState({ ...position, angle }, { clamp }) : null,
    ...(type === 'pin' ? motionValues(given, stored) : NO_MOTION),
  };
}

function motionValues(given: Given, stored: Values): Pick<Values, keyof typeof NO_MOTION> {
  const pathId = 'motionPathId' in given ? readId(given.motionPathId) : stored.motion_path_id;
  // A path id that is missing or can't be read ends the motion, whatever speed or delay was given.
  if (!pathId) return NO_MOTION;
  const delay = 'motionDelayMs' in given ? given.motionDelayMs : stored.motion_delay_ms;
  // The speed falls back to the stored one and then to “person-medium”. Null becomes undefined for
  // that, since only undefined triggers a default parameter. The delay is rounded before its limit
  // is checked, so 299999.7 is kept as 300000.
  return {
    motion_path_id: pathId,
    motion_speed: normalizeMapMotionSpeed(given.motionSpeed, stored.motion_speed ?? undefined),
    motion_delay_ms: normalizeMapMotionDelay(delay),
  };
}

/** A path is placed by its first and its last point. */
function endsOf(points: readonly MapPoint[]) {
  // A list from normalizeMapPathPoints has at least two points, so the nulls below would only
  // apply to an empty list.
  const [first, last] = [points[0], points.at(-1)];
  return {
    lat: first?.lat ?? null,
    lng: first?.lng ?? null,
    lat2: last?.lat ?? null,
    lng2: last?.lng ?? null,
  };
}

/** The item as its audit rows describe it. */
const auditedRecord = (row: MapItemRow) => ({ ...mapItemRecord(row), linkedTo: row.linked_entity_label });

/**
 * Accepts new values and a stored row alike, so adding and removing describe the note and the
 * linked name in the same way.
 */
const writtenFields = ({ note, linked_entity_label: linkedTo }: Values) => describeFields({ note, linkedTo });

/**
 * Uses the members' names, not those of the columns. Of a path it gives only the number of points,
 * as there can be 200. The note is left to writtenFields.
 */
const auditedValues = (values: Values) => ({
  label: values.label,
  iconKey: values.icon_key,
  iconSize: values.icon_size,
  lat: values.lat,
  lng: values.lng,
  lat2: values.lat2,
  lng2: values.lng2,
  radiusM: values.radius_m,
  drawnOnMap: storedFlag(values.drawn_on_map),
  placeId: values.place_id,
  category: values.category,
  weight: values.weight,
  sourceRef: values.source_ref,
  pathPointCount: readJsonList(values.path_points_json).length,
  fovAngleDeg: values.fov_angle_deg,
  motionPathId: values.motion_path_id,
  motionSpeed: values.motion_speed,
  motionDelayMs: values.motion_delay_ms,
});
