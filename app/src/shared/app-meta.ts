import * as description from '../../../package.json';

const textOr = (value: unknown, fallback: string): string => String(value ?? '').trim() || fallback;

/** What a build may call itself: letters, digits, underscore, dot and hyphen, at most 100 of them. */
export const cleanBuildLabel = (value: unknown): string =>
  String(value ?? '')
    .replace(/[^A-Za-z0-9_.-]/g, '')
    .slice(0, 100);

/** What a package description says of the application, with a default for each thing it leaves out. */
export function readAppMeta(given: { readonly [key: string]: unknown }) {
  const productName = textOr(given.productName, 'Kestrune');
  return {
    productName,
    shortName: textOr(given.shortName, productName),
    dataFolderName: textOr(given.dataFolderName, productName),
    version: textOr(given.version, ''),
    buildLabel: cleanBuildLabel(given.buildLabel),
    /** Only the packaging script sets it. */
    isPackaged: given.packaged === true,
  };
}

const meta = readAppMeta(description);

export const APP_PRODUCT_NAME = meta.productName;
export const APP_SHORT_NAME = meta.shortName;
export const APP_DATA_FOLDER_NAME = meta.dataFolderName;
export const APP_VERSION = meta.version;
export const APP_BUILD_LABEL = meta.buildLabel;
/** A packaged build ignores every development switch. */
export const IS_PACKAGED = meta.isPackaged;
