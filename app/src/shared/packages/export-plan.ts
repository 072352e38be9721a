/** Where every item goes inside an export package. Paths use "/" and count from the package's root. */
export interface ExportPlan {
  readonly caseNo: string;
  readonly includeManifest: boolean;
  readonly useFolderStructure: boolean;
  /** The root of the evidence file tree. */
  readonly evidenceFolder: string;
  readonly manifestFolder: string | null;
  readonly manifestFiles: readonly string[];
  readonly files: readonly PlannedFile[];
  readonly custodyItems: readonly PlannedCustodyItem[];
}

export interface PlannedFile {
  readonly evidenceId: number | null;
  readonly outputName: string;
  /** The last segment of the file's folder; '' without the folder structure. */
  readonly docTypeFolder: string;
  readonly relativePath: string;
}

export interface PlannedCustodyItem {
  readonly evidenceId: number | null;
  readonly itemType: string;
  readonly label: string;
  readonly relativeDir: string;
  readonly cocRelativePath: string;
  readonly attachmentOutputName: string | null;
  readonly attachmentRelativePath: string | null;
}
