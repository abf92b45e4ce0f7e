import { type OfficeKind, officeKinds } from "../codec/index.ts";
import { docxTemplates } from "./docx/index.ts";
import { pptxTemplates } from "./pptx/index.ts";
import type { OfficeTemplate } from "./template.ts";
import { xlsxTemplates } from "./xlsx/index.ts";

const registries = { docx: docxTemplates, xlsx: xlsxTemplates, pptx: pptxTemplates };

export const defaultTemplates: Record<OfficeKind, OfficeTemplate> = {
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

/** Tells the agent when it gets the default in place of a template that does not exist. */
export function describeReplacement(kind: OfficeKind, id: string): string {
  const ids = officeTemplates.filter((entry) => entry.kind === kind).map((entry) => entry.id);
  return `There is no template ${id}, so this is made from "${defaultTemplates[kind].title}". Those for ${kind} files: ${ids.join(", ")}.`;
}

export function findTemplateInAnyKind(id: string): OfficeTemplate | undefined {
  return officeTemplates.find((entry) => entry.id === id)?.template;
}
