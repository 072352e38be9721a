/*
 * Keeps the words and colours of the graph's node types, in a record keyed by type, so that a new
 * type without a style doesn't compile.
 */
import type { GraphNodeType } from '../../../shared/graph/graph-data.ts';

interface NodeStyle {
  /**
   * The full word, which the relationship inventory also prints in its type columns: "Vehicle",
   * where the marker is "Veh".
   */
  readonly label: string;
  /** Fits into the node's circle. */
  readonly marker: string;
  readonly colour: string;
  readonly fill: string;
}

/**
 * Four strings in a row: the compiler can't tell a colour from a fill, so their order matters.
 */
const styled = (label: string, marker: string, colour: string, fill: string): NodeStyle => ({
  label,
  marker,
  colour,
  fill,
});

/** How each type looks on paper. */
export const NODE_STYLES: Readonly<Record<GraphNodeType, NodeStyle>> = {
  case: styled('Case', 'Case', '#2563eb', '#dbeafe'),
  person: styled('Person', 'Person', '#0f766e', '#ccfbf1'),
  vehicle: styled('Vehicle', 'Veh', '#7c3aed', '#ede9fe'),
  evidence: styled('Evidence', 'Evd', '#dc2626', '#fee2e2'),
  file: styled('File', 'File', '#0284c7', '#e0f2fe'),
  statement: styled('Statement', 'Stmt', '#b45309', '#fef3c7'),
  address: styled('Place', 'Place', '#15803d', '#dcfce7'),
  asset: styled('Asset', 'Asset', '#c2410c', '#ffedd5'),
  alarm: styled('Device', 'Device', '#be123c', '#ffe4e6'),
  organization: styled('Organization', 'Org', '#4338ca', '#e0e7ff'),
  phone: styled('Phone', 'Phone', '#475569', '#f1f5f9'),
  email: styled('Email', 'Email', '#475569', '#f1f5f9'),
  tag: styled('Tag', 'Tag', '#64748b', '#f1f5f9'),
};
