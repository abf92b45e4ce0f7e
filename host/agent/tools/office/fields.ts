// Inputs that several office tools share.
import { z } from "zod";
import { colorRoles, listColorSchemeNames } from "#host/office/documents/model/color-schemes.ts";

/**
 * Takes any keys and values, so whoever reads a record has to check the types itself.
 */
export const anyRecord = z.record(z.string(), z.unknown());
export const recordList = z.array(anyRecord).optional();
export const optionalText = z.string().optional();

/**
 * Scheme names and roles are put into the descriptions when the module loads, so they follow the
 * lists in the colour module.
 */
export const colorFields = {
  colorScheme: optionalText.describe(
    `Named color scheme to recolor the template's brand colors (${listColorSchemeNames().join(", ")}). Defaults to slate.`,
  ),
  colors: anyRecord
    .optional()
    .describe(
      `Optional hex overrides per role, layered on top of colorScheme, e.g. { "primary": "2F5233" }. Roles: ${colorRoles.join(", ")}.`,
    ),
};
