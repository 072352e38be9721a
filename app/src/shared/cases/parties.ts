import { SHORT_NAMES } from './namesakes.ts';

/** What the case's parties have in common. Texts are '' where nothing is stored. */
interface Party {
  readonly id: number;
  readonly notes: string;
  readonly createdAt: string;
  readonly updatedAt: string;
}

interface PartyPhoto {
  /** The thumbnail as a data URI; '' in a list without photos. */
  readonly photo: string;
  /** Only in a list without photos. */
  readonly hasPhoto?: boolean;
  readonly photoOriginalPath: string;
  readonly photoOriginalName: string;
  readonly photoOriginalHash: string;
  readonly photoOriginalMime: string;
  /** 0 where nothing is stored. */
  readonly photoOriginalSize: number;
}

export interface CaseAsset extends Party, PartyPhoto {
  readonly name: string;
  readonly assetNumber: string;
  readonly type: string;
  readonly serial: string;
  readonly location: string;
  readonly value: number | '';
  readonly condition: string;
  readonly isStolen: boolean;
}

export interface CasePerson extends Party, PartyPhoto {
  readonly firstName: string;
  readonly lastName: string;
  readonly role: string;
  readonly phone: string;
  readonly email: string;
}

export interface CasePlace extends Party {
  readonly street: string;
  readonly city: string;
  readonly province: string;
  readonly country: string;
}

/** An alarm or a device. */
export interface CaseAlarm extends Party, PartyPhoto {
  readonly deviceName: string;
  readonly deviceType: string;
  readonly deviceIdentifier: string;
  readonly eventAt: string;
  readonly responseType: string;
}

/** What people call a vehicle or an organisation, or ''. */
export const nameOfEmbedded = (record: Readonly<Record<string, unknown>>): string =>
  SHORT_NAMES.vehicles(record) || SHORT_NAMES.orgs(record);
