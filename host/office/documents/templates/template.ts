/*
 * Gives the three kinds of template a common base and a body in the shape of their format's
 * document tree, so that one union covers them. Each carries a map from its own colours to roles,
 * through which a colour scheme can replace them.
 */
import type { DocumentSection } from "#bridge/shared/office/document-tree.ts";
import type { PresentationTree } from "#bridge/shared/office/presentation-tree.ts";
import type { Worksheet } from "#bridge/shared/office/workbook-tree.ts";
import type { TemplateColorMap } from "../model/color-schemes.ts";

interface TemplateBase {
  title: string;
  category?: string;
  description?: string;
  colorMap: TemplateColorMap;
}

export interface DocxTemplate extends TemplateBase {
  sections: DocumentSection[];
}

export interface XlsxTemplate extends TemplateBase {
  worksheets: Worksheet[];
}

export interface PptxTemplate
  extends TemplateBase, Pick<PresentationTree, "size" | "masters" | "slides"> {}

/** A finished file whose texts hold placeholders such as "[Client Name]". */
export type OfficeTemplate = DocxTemplate | XlsxTemplate | PptxTemplate;

/** What a template says of itself in the list. */
export type TemplateLabel = Omit<TemplateBase, "colorMap">;

export const standardTemplateColorMap: TemplateColorMap = {
  "0B2545": "primary",
  FFFFFF: "primaryText",
  F2F4F7: "surface",
  "5B6570": "muted",
  C7CDD3: "border",
};

/**
 * The standard map is spread first, so its five colours keep their roles and only one more is
 * added.
 */
export const presentationTemplateColorMap: TemplateColorMap = {
  ...standardTemplateColorMap,
  "3E7CB1": "secondary",
};
