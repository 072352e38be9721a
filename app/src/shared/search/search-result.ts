/** A section returns its newest records only; its count tells how many there are. */
export const SEARCH_SECTION_LIMIT = 100;

/** A record that the search has found, with its case. Texts are never null. */
export interface SearchHit {
  readonly caseId: number;
  readonly caseNo: string;
  readonly caseTitle: string;
  /** Of a person or a thing whose name another one of the case bears, too. */
  readonly number?: string;
}

interface RecordHit extends SearchHit {
  readonly id: number;
}

interface EvidenceHit extends RecordHit {
  readonly originalName: string;
  readonly docType: string;
  readonly classificationCode: string;
  readonly note: string;
}

/** What a hit of each section tells, in the order in which the sections are shown. */
export interface SearchHits {
  readonly cases: RecordHit & {
    readonly title: string;
    readonly description: string;
    readonly investigator: string;
    readonly status: string;
    readonly type: string;
  };
  readonly people: RecordHit & {
    readonly firstName: string;
    readonly lastName: string;
    readonly role: string;
    readonly phone: string;
    readonly email: string;
  };
  readonly assets: RecordHit & {
    readonly name: string;
    readonly assetNumber: string;
    readonly type: string;
    readonly serial: string;
    readonly location: string;
  };
  readonly vehicles: SearchHit & {
    /** Under this identity the case lists the vehicle and knows its photo. */
    readonly _qelEntityId: string;
    /** Only vehicles of the oldest cases have one, and nothing else. */
    readonly name: string;
    readonly make: string;
    readonly model: string;
    readonly plate: string;
    readonly color: string;
    readonly type: string;
    readonly year: string | number;
  };
  readonly orgs: SearchHit & {
    readonly _qelEntityId: string;
    readonly name: string;
    readonly phone: string;
    readonly website: string;
    readonly contacts: string;
  };
  readonly places: RecordHit & {
    readonly street: string;
    readonly city: string;
    readonly province: string;
    readonly country: string;
  };
  readonly alarms: RecordHit & {
    readonly deviceName: string;
    readonly deviceType: string;
    readonly deviceIdentifier: string;
    readonly eventAt: string;
    readonly responseType: string;
  };
  readonly notes: SearchHit & {
    readonly matchSection: NoteSection;
    readonly snippet: string;
  };
  readonly statements: RecordHit & {
    readonly statementLabel: string;
    readonly revisionNumber: number;
    readonly status: string;
    readonly providerName: string;
    readonly providerRole: string;
    readonly statementForm: string;
    readonly title: string;
    readonly takenAt: string;
    readonly snippet: string;
  };
  readonly files: EvidenceHit & {
    readonly itemType: string;
    readonly mimeType: string;
  };
  readonly physical: EvidenceHit;
  readonly tasks: RecordHit & {
    readonly title: string;
    readonly status: string;
    readonly priority: string;
    readonly assignee: string;
    readonly dueDate: string;
  };
  readonly findings: RecordHit & {
    readonly title: string;
    readonly description: string;
    readonly severity: string;
    readonly status: string;
  };
  readonly comments: RecordHit & {
    readonly body: string;
    readonly author: string;
    readonly context: string;
  };
}

export type SearchSection = keyof SearchHits;
export type NoteSection = 'intake' | 'investigation' | 'conclusion';

export type GlobalSearchResult = {
  readonly [Section in SearchSection]: readonly SearchHits[Section][];
} & {
  /** How many records match in each section. For a blank query there is only the total. */
  readonly counts: { readonly [Section in SearchSection]?: number } & { readonly total: number };
};
