import type { EvidenceItem } from '../../../src/shared/cases/evidence-item.ts';
import {
  buildTemplatedName,
  type IntakeConfig,
  maybeApplyAutoSequenceToName,
  type NamedEvidence,
} from '../../../src/shared/evidence/proposed-name.ts';
import type { FileNamingSettings } from '../../../src/shared/settings/file-naming.ts';

type Item = NamedEvidence & Pick<EvidenceItem, 'id' | 'lockedAt' | 'unlockedAt'>;

interface NamingState {
  /** Every item of the case: custody items reserve names too. */
  readonly evidence: readonly Item[];
  readonly caseNo: string;
  readonly naming: FileNamingSettings;
  readonly form: IntakeConfig;
  /** The file whose values the form holds. */
  readonly formItemId: number | undefined;
  readonly drafts: ReadonlyMap<number, IntakeConfig>;
  /** Whether locking an unlocked file would leave its name alone. */
  readonly keepsName: (item: Item) => boolean;
}

export interface NameProposals {
  /** The name that the template gives the item with these values, whether it is locked or not. */
  build(item: Item, cfg: IntakeConfig, useFormDesc: boolean): string;
  /** The stored name of a file that keeps it; otherwise the name from the form, from its draft or from its own record. */
  nameOf(item: Item): string;
  /** As `nameOf`, but equal proposals among the listed files are numbered in list order. */
  namesIn(listed: readonly Item[]): (item: Item) => string;
}

const currentName = ({ storedName, originalName }: Item): string => storedName || originalName;

export function createNameProposals({
  evidence,
  caseNo,
  naming,
  form,
  formItemId,
  drafts,
  keepsName,
}: NamingState): NameProposals {
  const isNamed = (item: Item) => item.lockedAt !== null || keepsName(item);
  const valuesOf = ({ id }: Item) => (id === formItemId ? form : drafts.get(id));
  let reservedBy: Map<string, Item[]> | undefined;

  /** An unlocked file that nobody has worked on is known by its original name. */
  function reservedName(item: Item): string {
    const name =
      isNamed(item) || drafts.has(item.id) ? currentName(item) : item.originalName || item.storedName;
    return name.trim().toLowerCase();
  }

  function build(item: Item, cfg: IntakeConfig, useFormDesc: boolean): string {
    const isReserved = (name: string) => {
      reservedBy ??= Map.groupBy(evidence, reservedName);
      return reservedBy.get(name)?.some(({ id }) => id !== item.id) ?? false;
    };
    return buildTemplatedName({ evidence: item, caseNo, cfg, useFormDesc, naming, isReserved });
  }

  function nameOf(item: Item): string {
    const own = valuesOf(item);
    return (isNamed(item) && currentName(item)) || build(item, own ?? form, own !== undefined);
  }

  function namesIn(listed: readonly Item[]): (item: Item) => string {
    const isNumbered = (item: Item) => !isNamed(item) && (valuesOf(item) ?? form).autoSequence;
    // Without numbering no name depends on another, so only the rows in view need one.
    if (!listed.some(isNumbered)) return nameOf;
    const taken = new Set(listed.filter(isNamed).map(reservedName));
    const names = new Map<number, string>();
    for (const item of listed) {
      const options = { autoSequence: isNumbered(item) };
      const name = maybeApplyAutoSequenceToName(nameOf(item), options, naming.separator, (one) =>
        taken.has(one),
      );
      taken.add(name.toLowerCase());
      names.set(item.id, name);
    }
    return (item) => names.get(item.id) ?? nameOf(item);
  }

  return { build, nameOf, namesIn };
}
