/*
 * Describes the requests for app templates and for themes, both built-in and the user's own.
 * Changing a custom theme or an app's choice of theme refreshes the whole theme family through
 * `refreshes`, which also marks that family as handled by the calling window. Theme prompts can be
 * generated from images or from a URL; the answer is only text, and a separate request creates a
 * theme from it.
 */
import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";
import { appRefSchema, keptNote } from "./common.ts";
import { refreshes } from "./scopes.ts";

/** What a new app can start from. */
const appTemplateSchema = z.object({
  id: z.string(),
  title: z.string(),
  description: z.string(),
  imageUrl: z.string(),
  /** Absent for the template that ships with the application. */
  githubUrl: z.string().optional(),
  isOfficial: z.boolean(),
  isExperimental: z.boolean().optional(),
  requiresNeon: z.boolean().optional(),
});
export type AppTemplate = z.infer<typeof appTemplateSchema>;

/** Design instructions that the model follows in an app. */
const themeRecordSchema = z.object({
  id: z.string(),
  name: z.string(),
  description: z.string(),
  icon: z.string(),
  prompt: z.string(),
});
export type ThemeRecord = z.infer<typeof themeRecordSchema>;

/** A theme of the user's own; apps name it "custom:" and its id. */
const customThemeRecordSchema = z.object({
  id: z.number(),
  name: z.string(),
  description: z.string().nullable(),
  prompt: z.string(),
  createdAt: z.date(),
  updatedAt: z.date(),
});
/**
 * The id is a number here but part of a string in an app's choice: the theme with id 5 is set as
 * "custom:5". A description may be left out on creation, yet the record must then carry null, as
 * the key is required.
 */
export type CustomThemeRecord = z.infer<typeof customThemeRecordSchema>;

/** A model that can write theme prompts. */
const themeGenerationOptionSchema = z.object({ id: z.string(), label: z.string() });

/**
 * A plain object of fields, not a schema, so that it can be spread into the inputs of both
 * generation requests and keep them alike. `keywords` may be empty, `model` may not.
 */
const themeGenerationShape = {
  keywords: z.string(),
  generationMode: z.enum(["inspired", "high-fidelity"]),
  model: z.string().min(1),
};
const generatedPrompt = z.object({ prompt: z.string() });

/**
 * For generation from images, `saveThemeImage` comes first: the path it returns goes into
 * `imagePaths`, and later into `paths` of `cleanupThemeImages`. `setAppTheme` needs `themeId` even
 * when no theme is wanted; null says so, and `getAppTheme` can return null likewise.
 * `applyAppTemplate` takes whole numbers only, so an id of 1.5 fails there.
 */
export const templateContracts = {
  getTemplates: defineContract({
    channel: "get-templates",
    input: z.void(),
    output: z.array(appTemplateSchema),
  }),
  getThemes: defineContract({
    channel: "get-themes",
    input: z.void(),
    output: z.array(themeRecordSchema),
  }),
  setAppTheme: defineContract({
    channel: "set-app-theme",
    input: z.object({ appId: z.number(), themeId: z.string().nullable() }),
    output: z.void(),
    ...refreshes("themes"),
  }),
  getAppTheme: defineContract({
    channel: "get-app-theme",
    input: appRefSchema,
    output: z.string().nullable(),
  }),
  applyAppTemplate: defineContract({
    channel: "apply-app-template",
    input: z.object({ appId: z.int(), templateId: z.string(), chatId: z.int().optional() }),
    /** `applied` tells that something changed. */
    output: z.object({ applied: z.boolean(), needsRestart: z.boolean(), warning: keptNote }),
  }),
  getCustomThemes: defineContract({
    channel: "get-custom-themes",
    input: z.void(),
    output: z.array(customThemeRecordSchema),
  }),
  getThemeGenerationModelOptions: defineContract({
    channel: "get-theme-generation-model-options",
    input: z.void(),
    output: z.array(themeGenerationOptionSchema),
  }),
  createCustomTheme: defineContract({
    channel: "create-custom-theme",
    input: z.object({
      name: z.string(),
      description: z.string().optional(),
      prompt: z.string(),
    }),
    output: customThemeRecordSchema,
    ...refreshes("themes"),
  }),
  updateCustomTheme: defineContract({
    channel: "update-custom-theme",
    input: z.object({
      id: z.number(),
      name: z.string().optional(),
      description: z.string().optional(),
      prompt: z.string().optional(),
    }),
    output: customThemeRecordSchema,
    ...refreshes("themes"),
  }),
  deleteCustomTheme: defineContract({
    channel: "delete-custom-theme",
    input: z.object({ id: z.number() }),
    output: z.void(),
    ...refreshes("themes"),
  }),
  generateThemePrompt: defineContract({
    channel: "generate-theme-prompt",
    input: z.object({ imagePaths: z.array(z.string()), ...themeGenerationShape }),
    output: generatedPrompt,
  }),
  generateThemeFromUrl: defineContract({
    channel: "generate-theme-from-url",
    input: z.object({ url: z.string(), ...themeGenerationShape }),
    output: generatedPrompt,
  }),
  /** Keeps a temporary copy; `data` is plain base64. */
  saveThemeImage: defineContract({
    channel: "save-theme-image",
    input: z.object({ data: z.string(), filename: z.string() }),
    output: z.object({ path: z.string() }),
  }),
  cleanupThemeImages: defineContract({
    channel: "cleanup-theme-images",
    input: z.object({ paths: z.array(z.string()) }),
    output: z.void(),
  }),
};
