import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";
import { elementMarkSchema } from "#bridge/shared/preview-page/element-mark.ts";
import { workingTreeOf } from "./scopes.ts";

// Every value is a CSS text as the editor made it.
const css = z.string().optional();
const sides = z.object({ left: css, right: css, top: css, bottom: css }).optional();

const visualEditingStylesSchema = z.object({
  margin: sides,
  padding: sides,
  dimensions: z.object({ width: css, height: css }).optional(),
  border: z.object({ width: css, radius: css, color: css }).optional(),
  backgroundColor: css,
  text: z
    .object({ fontSize: css, lineHeight: css, fontWeight: css, fontFamily: css, color: css })
    .optional(),
});
export type VisualEditingStyles = z.infer<typeof visualEditingStylesSchema>;

/** What the user changed on one component of the page. */
const visualEditingChangeSchema = z.object({
  componentId: z.string(),
  componentName: z.string(),
  /** The component's source file, relative to the app's folder. */
  relativePath: z.string(),
  lineNumber: z.number(),
  /** Absent when the source could not be read as the component was picked. */
  mark: elementMarkSchema.optional(),
  styles: visualEditingStylesSchema,
  textContent: z.string().optional(),
  imageSrc: z.string().optional(),
  imageUpload: z
    .object({ fileName: z.string(), base64Data: z.string(), mimeType: z.string() })
    .optional(),
});
export type VisualEditingChange = z.infer<typeof visualEditingChangeSchema>;

/** What of a component can be edited in place. */
const componentAnalysisSchema = z.object({
  mark: elementMarkSchema.optional(),
  isDynamic: z.boolean(),
  hasStaticText: z.boolean(),
  hasImage: z.boolean(),
  imageSrc: z.string().optional(),
  isDynamicImage: z.boolean().optional(),
});
export type ComponentAnalysis = z.infer<typeof componentAnalysisSchema>;

export const visualEditingContracts = {
  applyChanges: defineContract({
    channel: "apply-visual-editing-changes",
    input: z.object({ appId: z.number(), changes: z.array(visualEditingChangeSchema) }),
    /** Which of them, from 0, are not saved, since their elements have changed or gone meanwhile. */
    output: z.array(z.number()),
    invalidates: workingTreeOf,
  }),
  analyzeComponent: defineContract({
    channel: "analyze-component",
    input: z.object({ appId: z.number(), componentId: z.string() }),
    output: componentAnalysisSchema,
  }),
};
