/*
 * Defines the values that settings and chats may choose from, each as a Zod schema with the type
 * inferred from it, so that the check at runtime and the type cannot drift apart. The schemas
 * build on one another: the stored chat modes extend the current ones, and a resolved model
 * selection extends a plain one.
 */
import { z } from "zod";

/**
 * "agent" is missing on purpose: new values must use "build", and normalizeChatMode translates the
 * stored ones.
 */
export const chatModeSchema = z.enum(["build", "ask", "local-agent", "plan"]);
export type ChatMode = z.output<typeof chatModeSchema>;

/** Older files and chats also hold "agent", the former name of "build". */
export const storedChatModeSchema = z.enum([...chatModeSchema.options, "agent"]);
export type StoredChatMode = z.output<typeof storedChatModeSchema>;

export const modelSelectionSchema = z.object({
  name: z.string(),
  provider: z.string(),
  customModelId: z.number().optional(),
});
export type ModelSelection = z.output<typeof modelSelectionSchema>;

/**
 * Trimming comes first, so " high " becomes "high", while a text of blanks becomes empty and fails
 * the minimum length.
 */
export const effortLevelSchema = z.string().trim().min(1);

/** A model with its effort level: the form that a chat keeps. */
export const resolvedModelSelectionSchema = modelSelectionSchema.extend({
  effortLevel: effortLevelSchema,
});
export type ResolvedModelSelection = z.output<typeof resolvedModelSelectionSchema>;

export const agentToolConsentSchema = z.enum(["ask", "always", "never"]);
export type AgentToolConsent = z.output<typeof agentToolConsentSchema>;

/** Where an app's development server runs. */
export const appRuntimeModeSchema = z.enum(["host", "docker", "cloud"]);
export type AppRuntimeMode = z.output<typeof appRuntimeModeSchema>;

export const releaseChannelSchema = z.enum(["stable", "beta"]);
export type ReleaseChannel = z.output<typeof releaseChannelSchema>;

/** Percent, as texts. */
export const zoomLevelSchema = z.enum(["90", "100", "110", "125", "150"]);
export type ZoomLevel = z.output<typeof zoomLevelSchema>;

/**
 * Matched exactly: "pt" or "zh" without its region is refused.
 */
export const languageSchema = z.enum(["en", "zh-CN", "ja", "ko", "es", "fr", "de", "pt-BR"]);
export type Language = z.output<typeof languageSchema>;

export const previewDeviceModeSchema = z.enum(["desktop", "tablet", "mobile"]);
export type PreviewDeviceMode = z.output<typeof previewDeviceModeSchema>;

export const webAutomationBrowserSchema = z.enum([
  "auto",
  "chrome",
  "chromium",
  "brave",
  "edge",
  "opera",
  "firefox",
  "safari",
]);
export type WebAutomationBrowser = z.output<typeof webAutomationBrowserSchema>;
