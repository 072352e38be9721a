/*
 * Lists, saves and deletes column mappings, and records each save and deletion in the audit log.
 * Both changes run in an immediate transaction together with their log entry, while listing needs
 * neither. The prepared statements, the transaction and the log all come from the unit that is
 * passed in, so nothing is kept here between calls.
 */
import { normalizeDateOrder } from '../../shared/recon/date-order.ts';
import type { ReconMappingTemplate } from '../../shared/recon/recon-records.ts';
import { readRecord } from '../../shared/values/read.ts';
import { isoNow } from '../../shared/values/time.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { jsonRecord } from './recon-changes.ts';
import { mapTemplate } from './recon-rows.ts';

interface GivenTemplate {
  readonly name: string;
  readonly category: string;
  readonly mappedHeaders: unknown;
  readonly dateOrder: unknown;
}

/** Column mappings that the user has saved by name. They belong to no case. */
export interface MappingTemplates {
  /** By name. Without a category, those of all categories. */
  listMappingTemplates(category?: string): ReconMappingTemplate[];
  /** Replaces the template of that name. */
  saveMappingTemplate(template: GivenTemplate, actor: string): void;
  deleteMappingTemplate(name: string, actor: string): void;
}

export function createMappingTemplates(unit: CaseUnit): MappingTemplates {
  const { statements, runImmediateTransaction, addLog } = unit;
  // An empty actor is logged as 'User'.
  const audit = (actor: string, message: string, meta: object) =>
    addLog({ level: 'Audit', category: 'Settings', actor: actor || 'User', message, meta });

  return {
    // An empty category counts as none and lists the templates of all categories.
    listMappingTemplates: (category) =>
      (category
        ? statements.stmtListMappingTemplatesCat.all(category)
        : statements.stmtListMappingTemplates.all()
      ).map(mapTemplate),

    saveMappingTemplate: ({ name, category, mappedHeaders, dateOrder: given }, actor) =>
      runImmediateTransaction(() => {
        // One reading of the clock serves both times, so they are equal in what is passed to the
        // statement.
        const now = isoNow();
        // The normalised order goes into both the template and the log entry, so the two agree.
        const dateOrder = normalizeDateOrder(given);
        statements.stmtUpsertMappingTemplate.run({
          name,
          category,
          mapped_headers_json: jsonRecord(mappedHeaders),
          date_order: dateOrder,
          created_at: now,
          updated_at: now,
        });
        // The headers arrive unchecked, so they are read as a record before their keys are
        // counted. The log gets this number and not the mapping itself.
        const mappedFieldCount = Object.keys(readRecord(mappedHeaders)).length;
        const meta = { templateName: name, category, dateOrder, mappedFieldCount };
        audit(actor, `Reconstruction mapping template saved: ${name}`, meta);
      }),

    deleteMappingTemplate: (name, actor) =>
      runImmediateTransaction(() => {
        // The number of deleted rows isn't looked at, so a name without a template is logged as
        // well.
        statements.stmtDeleteMappingTemplate.run(name);
        audit(actor, `Reconstruction mapping template deleted: ${name}`, { templateName: name });
      }),
  };
}
