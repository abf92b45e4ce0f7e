import { type OfficeKind, officeKinds } from "../codec/index.ts";
import { docxTemplates } from "./docx/index.ts";
import { pptxTemplates } from "./pptx/index.ts";
import type { OfficeTemplate } from "./template.ts";
import { xlsxTemplates } from "./xlsx/index.ts";

const registries = { docx: docxTemplates, xlsx: xlsxTemplates, pptx: pptxTemplates };

const defaultTemplates: Record<OfficeKind, OfficeTemplate> = {
  docx: docxTemplates.professional_report_template,
  xlsx: xlsxTemplates.budget_tracker,
  pptx: pptxTemplates.presentation_idea,
};

/** Documents, then workbooks, then presentations. An id is unique only within its kind. */
export const officeTemplates = officeKinds.flatMap((kind) =>
  Object.entries<OfficeTemplate>(registries[kind]).map(([id, template]) => ({
    kind,
    id,
    template,
  })),
);

export function findOfficeTemplate(
  kind: OfficeKind,
  id: string | undefined,
): OfficeTemplate | undefined {
  return officeTemplates.find((entry) => entry.kind === kind && entry.id === id)?.template;
}

/** The kind's default when the id is absent or unknown. */
export function resolveOfficeTemplate(kind: OfficeKind, id: string | undefined): OfficeTemplate {
  return findOfficeTemplate(kind, id) ?? defaultTemplates[kind];
}

export function findTemplateInAnyKind(id: string): OfficeTemplate | undefined {
  return officeTemplates.find((entry) => entry.id === id)?.template;
}
