/*
 * Maps stored rows of the four party tables to the records that the rest of the program uses. Each
 * mapper spreads the shared columns first, then the photo columns where the kind has them, then
 * its own. Null text becomes '' and flags become booleans, so a reader needs no null checks. The
 * case id is left out.
 */
import type { CaseAlarm, CaseAsset, CasePerson, CasePlace } from '../../shared/cases/parties.ts';
import type { CaseAlarmRow, CaseAssetRow, CasePersonRow, CasePlaceRow } from './party-statements.ts';

/** A listed row: with its photo, or only with a flag that it has one. */
type Listed<Row> = Omit<Row, 'case_id' | 'photo'> & {
  /**
   * Absent in rows of the lists without photos, which leave the column out of their SELECT.
   */
  readonly photo?: string | null;
  readonly has_photo?: 0 | 1;
};

const commonFields = (row: Pick<CasePlaceRow, 'id' | 'notes' | 'created_at' | 'updated_at'>) => ({
  id: row.id,
  notes: row.notes ?? '',
  createdAt: row.created_at ?? '',
  updatedAt: row.updated_at ?? '',
});

/**
 * An empty photo alone doesn't prove that there is none. A list row with has_photo 1 gives photo
 * '' and hasPhoto true, while a full row with a null photo gives '' and no hasPhoto key at all.
 */
const photoFields = (row: Listed<CaseAssetRow | CasePersonRow | CaseAlarmRow>) => ({
  photo: row.photo ?? '',
  ...(row.has_photo === undefined ? {} : { hasPhoto: row.has_photo === 1 }),
  photoOriginalPath: row.photo_original_path ?? '',
  photoOriginalName: row.photo_original_name ?? '',
  photoOriginalHash: row.photo_original_hash ?? '',
  photoOriginalMime: row.photo_original_mime ?? '',
  photoOriginalSize: row.photo_original_size ?? 0,
});

/**
 * An asset value of 0 stays 0, since ?? replaces only null and undefined; without an amount, value
 * is ''.
 */
export const assetRecord = (row: Listed<CaseAssetRow>): CaseAsset => ({
  ...commonFields(row),
  ...photoFields(row),
  name: row.name ?? '',
  assetNumber: row.asset_number ?? '',
  type: row.type ?? '',
  serial: row.serial ?? '',
  location: row.location ?? '',
  value: row.value ?? '',
  condition: row.condition ?? '',
  isStolen: row.is_stolen === 1,
});

export const personRecord = (row: Listed<CasePersonRow>): CasePerson => ({
  ...commonFields(row),
  ...photoFields(row),
  firstName: row.first_name ?? '',
  lastName: row.last_name ?? '',
  role: row.role ?? '',
  phone: row.phone ?? '',
  email: row.email ?? '',
});

export const placeRecord = (row: CasePlaceRow): CasePlace => ({
  ...commonFields(row),
  street: row.street ?? '',
  city: row.city ?? '',
  province: row.province ?? '',
  country: row.country ?? '',
});

export const alarmRecord = (row: Listed<CaseAlarmRow>): CaseAlarm => ({
  ...commonFields(row),
  ...photoFields(row),
  deviceName: row.device_name ?? '',
  deviceType: row.device_type ?? '',
  deviceIdentifier: row.device_identifier ?? '',
  eventAt: row.event_at ?? '',
  responseType: row.response_type ?? '',
});
