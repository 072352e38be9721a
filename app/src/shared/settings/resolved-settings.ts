import type { CaseNumberingSettings } from './case-numbering.ts';
import type { FileNamingSettings } from './file-naming.ts';
import type { StorageSettings } from './storage-settings.ts';

/** The settings that the host itself acts on, normalised. */
export interface ResolvedSettings {
  readonly storage: StorageSettings & {
    /** Whether a custom root is in force that managed storage can't use. */
    readonly legacyExternalRoot: boolean;
    readonly managedStorageBase: string;
    /** Where such a root is to be copied. */
    readonly migrationTarget: string | null;
  };
  readonly case_numbering: CaseNumberingSettings;
  readonly file_naming: FileNamingSettings;
}
