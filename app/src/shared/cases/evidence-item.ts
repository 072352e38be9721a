/** A file or a physical item as the page sees it. Missing texts are ''. */
export interface EvidenceItem {
  readonly id: number;
  /** What was written down when a physical item came in. */
  readonly conditionAtIntake: string | null;
  readonly originalName: string;
  readonly storedName: string;
  readonly path: string;
  readonly docType: string;
  readonly priorityTag: string;
  readonly classificationCode: string;
  readonly namingLocationCode: string;
  readonly exportSelected: number;
  readonly sizeBytes: number;
  readonly mimeType: string;
  readonly importedBy: string;
  /** The display name of that user at intake. Files of earlier versions have none. */
  readonly importedByName: string;
  readonly eventAt: string;
  readonly packagedAt: string | null;
  readonly lockedAt: string | null;
  /** When its name was last unlocked; null while it has never been locked. */
  readonly unlockedAt: string | null;
  readonly sha256Hash: string | null;
  readonly verifiedAt: string | null;
  readonly lastVerifiedHash: string | null;
  readonly lastVerifyResult: string | null;
  readonly imagePath: string | null;
  readonly attachmentPath: string | null;
  readonly attachmentName: string | null;
  readonly attachmentHash: string | null;
  readonly sourceMacTimesJson: string | null;
  readonly intakeDevice: string | null;
  readonly parentId: number | null;
  readonly derivedMethod: string | null;
  readonly itemType: string;
  readonly flags: readonly unknown[];
  readonly createdAt: string | null;
  readonly updatedAt: string | null;
  readonly note: string;
}
