/*
 * Turns a source category into its label or coloured mark, both through the same normalisation, so
 * text and colour agree.
 */
import {
  normalizeReconSourceCategory,
  type ReconSourceCategory,
} from '../../src/shared/recon/source-categories.ts';
import { make } from '../page/elements.ts';

/**
 * The `Record` type makes a category without a label here a type error.
 */
const LABELS: Readonly<Record<ReconSourceCategory, string>> = {
  access: 'Access',
  intrusion: 'Intrusion',
  monitoring: 'Monitoring',
  motion: 'Motion',
  pos: 'POS Data',
  notes: 'Notes',
};

export const categoryLabel = (category: string): string => LABELS[normalizeReconSourceCategory(category)];

/** The mark in the category's colour. */
export const categoryDot = (category: string): HTMLElement =>
  make('span', { class: `recon-cat cat-${normalizeReconSourceCategory(category)}` });
