/*
 * Puts the reference photos of people, vehicles, assets and devices into the package. One function
 * works out which parties have a photo and how each is labelled, and both the list of originals
 * and the later copying use it, so the two agree. A photo with a recorded original is copied from
 * that file, while one that exists only as a data URI is decoded and written as a derivative. Each
 * photo becomes one file entry in the build's contents, and the first failure ends the part.
 */
import { extname } from 'node:path';
import { hasEntityPhoto } from '../../../../shared/cases/entity-photo.ts';
import { numberParties } from '../../../../shared/cases/namesakes.ts';
import { type EntityPhotoEntry, LEGACY_DERIVATIVE_INTEGRITY } from '../../../../shared/packages/manifest.ts';
import { safeName } from '../../../../shared/safe-name.ts';
import { readRecord, readText } from '../../../../shared/values/read.ts';
import { entityPhotoExportName } from '../../entity-photo-name.ts';
import { failRequestedExportPart } from '../../required-artifacts.ts';
import type { PackagePart, PreparedExport } from '../export-state.ts';
import type { Payload } from '../payload.ts';

type Party = Readonly<Record<string, unknown>>;

interface PartyPhoto {
  readonly party: Party;
  readonly folder: string;
  readonly label: string;
  /** Among the photos of its folder, from 0. */
  readonly index: number;
}

/**
 * Empty parts vanish together with their separator: "Alex" with no last name gives "Alex", not
 * "Alex_".
 */
const joined = (...parts: readonly unknown[]) => parts.map(readText).filter(Boolean).join('_');

/** The first label that isn't empty names the file. */
const GROUPS = [
  {
    folder: 'People',
    list: 'people',
    // The fixed word at the end guarantees that a label is found even for a party without any
    // name.
    labels: (one: Party) => [joined(one.firstName, one.lastName), one.name, 'person'],
  },
  {
    folder: 'Vehicles',
    list: 'vehicles',
    labels: (one: Party) => [joined(one.make, one.model, one.plate), one.name, 'vehicle'],
  },
  { folder: 'Assets', list: 'assets', labels: (one: Party) => [one.name, 'asset'] },
  {
    folder: 'Devices',
    list: 'alarms',
    labels: (one: Party) => [one.deviceName, one.deviceIdentifier, 'device'],
  },
] as const;

/**
 * A type that isn't listed, image/jpeg among them, gets the extension jpg.
 */
const EXTENSIONS: ReadonlyMap<string, string> = new Map([
  ['image/png', 'png'],
  ['image/gif', 'gif'],
  ['image/webp', 'webp'],
  ['image/bmp', 'bmp'],
  ['image/svg+xml', 'svg'],
  ['image/tiff', 'tif'],
]);

const originalOf = (party: Party): string => readText(party.photoOriginalPath);

const photosOf = ({ requested, bundle }: PreparedExport): PartyPhoto[] =>
  (requested.files ? GROUPS : []).flatMap(({ folder, list, labels }) => {
    // Numbers are worked out over the whole list, before parties without a photo are dropped, so a
    // namesake without a photo still counts. The index is given after the filter: if the second of
    // three people has no photo, the third has index 1 but keeps the number from its own place.
    const numbers = numberParties(list, bundle.case[list]);
    return bundle.case[list]
      .map((party, place) => ({ party: readRecord(party), number: numbers[place] }))
      .filter(({ party }) => hasEntityPhoto(party))
      .map(({ party, number }, index) => {
        const name = labels(party).find(readText);
        // Without a number the label is just the name. With one, Alex Quinn becomes
        // Alex_Quinn_no_1.
        return { party, folder, index, label: safeName(joined(name, number && `no_${number}`)) };
      });
  });

/** The reference photos of the case's people, vehicles, assets and devices. */
export const entityPhotos: PackagePart = {
  // A photo that is only a data URI has no file to copy, so it adds no path here.
  originalsToCopy: (source) => photosOf(source).flatMap(({ party }) => originalOf(party) || []),

  async add(build) {
    for (const photo of photosOf(build)) {
      const entry = await addPhoto(build.payload, photo).catch((error) =>
        failRequestedExportPart(`${photo.folder} photo ${photo.index + 1}`, error),
      );
      build.contents.fileEntries.push(entry);
    }
  },
};

async function addPhoto(payload: Payload, photo: PartyPhoto): Promise<EntityPhotoEntry> {
  const { party, folder, index } = photo;
  const [source, recordedName] = [originalOf(party), readText(party.photoOriginalName)];
  // The path is claimed only once the extension is known, so a photo that can't be decoded takes
  // no name.
  const claim = (extension: string) =>
    payload.claimFile(`Files/${folder}`, entityPhotoExportName({ ...photo, extension }));

  async function copyOriginal() {
    // This extension has its dot, as in ".png", while the one for a thumbnail is a bare "png". The
    // name builder gets both forms.
    const relativePath = claim(extname(recordedName || source));
    const label = `${folder} original photo ${index + 1}`;
    const copied = await payload.copyOriginal({ source, relativePath, label });
    return { type: 'case_media', mimeType: readText(party.photoOriginalMime), ...copied } as const;
  }
  async function writeThumbnail() {
    const { bytes, mimeType, extension } = decodeStoredPhoto(readText(party.photo));
    const entry = await payload.write(claim(extension), bytes, `${folder} photo ${index + 1}`);
    return {
      type: 'case_media_derivative',
      mimeType,
      entry,
      integrity: LEGACY_DERIVATIVE_INTEGRITY,
    } as const;
  }

  // A recorded original wins, even if the party also has a stored thumbnail.
  const { type, mimeType, entry, integrity } = await (source ? copyOriginal() : writeThumbnail());
  const originalName = recordedName || entry.filename;
  // The name comes after the spread entry, so a recorded original name replaces whatever the entry
  // may hold.
  return { evidenceId: null, type, integrity, ...entry, originalName, docType: 'Case Media', mimeType };
}

/** Earlier versions stored a photo only as a data URI, of any image type. */
function decodeStoredPhoto(dataUri: string) {
  // For "data:image/png;base64,AAAA" this gives the type image/png, the base64 mark and the data
  // AAAA. A URI with other parameters doesn't match and ends in the error below.
  const [, type, base64, data = ''] = /^data:([^;,]+)(;base64)?,(.*)$/s.exec(dataUri) ?? [];
  if (!type) throw new Error('Stored reference photo is invalid.');
  const mimeType = type.trim().toLowerCase();
  // Data without the base64 mark is percent-encoded text, as is common for SVG. A malformed escape
  // throws and fails the photo.
  const bytes = base64 ? Buffer.from(data, 'base64') : Buffer.from(decodeURIComponent(data));
  return { bytes, mimeType, extension: EXTENSIONS.get(mimeType) ?? 'jpg' };
}
