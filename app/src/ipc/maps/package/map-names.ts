/*
 * Works out the folder and file names that one exported map gets inside a package. Wanted names
 * are built first, then the map folder is shortened with room reserved for what lies in it, and
 * last the files are fitted to the folder's final name. That order matters, because each fitting
 * depends on the directory already chosen.
 */
import type { MapArtifact, MapPlanRevision } from '../../../shared/cases/map-records.ts';
import { safeName, withoutTrailingDots } from '../../../shared/safe-name.ts';
import { revisionLabel } from '../../../shared/statements/statement-record.ts';
import {
  fitPackageEntryName,
  fitPackageFolderName,
  packagePathKey,
  packageReserve,
} from '../../outputs/entries/package-names.ts';
import { type ExportedMap, uniquePlanSourceRevisions } from './exported-maps.ts';

interface PlacedFile {
  readonly directory: string;
  readonly name: string;
}

/** Where the files of one map go in a package. */
export interface MapPackageNames {
  readonly folder: string;
  /** These three share their name up to its ending. */
  readonly image: string;
  readonly scene: string;
  readonly pdf: string;
  readonly history: readonly (PlacedFile & { readonly artifact: MapArtifact })[];
  readonly plans: readonly (PlacedFile & { readonly plan: MapPlanRevision })[];
}

export const MAPS_FOLDER = 'Incident Maps';
const HISTORY = 'History';
const PLANS = 'Building Plans';
export const CALIBRATIONS = 'Building_Plan_Calibrations.json';
const SCENE_SUFFIX = '_Scene.json';

const asName = (text: string): string => withoutTrailingDots(safeName(text));

/** The folder's name is shortened first, and only as far as the deepest path in it needs. */
export function buildIncidentMapPackageNames(map: ExportedMap): MapPackageNames {
  const { caseNo } = map.case;
  const { name } = map.mapWorkspace;
  const stem = safeName(`${caseNo}_${name}_Incident_Map`);
  const history = map.earlier.map((artifact) => {
    // Lock 7 gives _Lock_0007_ and the id. This part goes along as keepEnd, because it tells the
    // pictures of one map apart when a long title is shortened.
    const lock = `_Lock_${String(artifact.lockSequence).padStart(4, '0')}_${artifact.id}`;
    const title = `${caseNo}_${name.trim().replace(/\s+/g, '_')}`;
    return { artifact, name: safeName(`${title}${lock}.png`), keepEnd: safeName(lock) };
  });
  const plans = namePlanSources(uniquePlanSourceRevisions(map));

  // The reserve is the largest need among the scene, the history pictures, the plans in their own
  // folders and the calibrations, which count only if there are plans. Map 3 named Harbour asks
  // for the folder 03_Harbour.
  const folder = `${MAPS_FOLDER}/${fitPackageFolderName({
    directory: MAPS_FOLDER,
    name: asName(`${String(map.number).padStart(2, '0')}_${name}`),
    reserve: Math.max(
      packageReserve({ file: stem + SCENE_SUFFIX }),
      ...history.map((file) => packageReserve(HISTORY, { file: file.name })),
      ...plans.map((plan) => packageReserve(PLANS, { folder: plan.folder }, { file: plan.file })),
      plans.length ? packageReserve(PLANS, CALIBRATIONS) : 0,
    ),
  })}`;
  const scene = fitPackageEntryName({
    directory: folder,
    name: stem + SCENE_SUFFIX,
    keepEnd: '_Incident_Map_Scene',
  });
  // The scene has the longest ending of the three, so a stem that fits with _Scene.json also fits
  // with .png or .pdf. Cutting off that ending's 11 characters leaves the shared stem.
  const besideScene = (extension: string) => scene.slice(0, -SCENE_SUFFIX.length) + extension;
  return {
    folder,
    scene,
    image: besideScene('.png'),
    pdf: besideScene('.pdf'),
    history: history.map(({ artifact, ...file }) => {
      const directory = `${folder}/${HISTORY}`;
      return { artifact, directory, name: fitPackageEntryName({ directory, ...file }) };
    }),
    plans: plans.map(({ plan, folder: planFolder, file }) => {
      const parent = `${folder}/${PLANS}`;
      // The plan's folder is fitted before its file, with room kept for the file's full name.
      const fitted = fitPackageFolderName({
        directory: parent,
        name: planFolder,
        reserve: packageReserve({ file }),
      });
      const directory = `${parent}/${fitted}`;
      return { plan, directory, name: fitPackageEntryName({ directory, name: file }) };
    }),
  };
}

/** Two images of one plan may have come in under the same name. */
function namePlanSources(plans: readonly MapPlanRevision[]) {
  const taken = new Set<string>();
  return plans.map((plan) => {
    const folder = asName(`${plan.name}_${plan.planId}`);
    const original = asName(plan.sourceOriginalName);
    // The plain name is tried first, then the one with the revision label in front. If two
    // revisions of a plan both came from plan.jpg, the first keeps that name and the second gets
    // its label.
    const file = [original, `${revisionLabel(plan.revisionNumber)}_${original}`].find(
      (name) => !taken.has(packagePathKey(`${folder}/${name}`)),
    );
    // Stops the export rather than let one plan image overwrite another in the package.
    if (!file) {
      throw new Error(
        `Building plan ${plan.name} has two source files that would both be exported as ${original}.`,
      );
    }
    taken.add(packagePathKey(`${folder}/${file}`));
    return { plan, folder, file };
  });
}
