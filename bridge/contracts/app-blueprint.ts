import { z } from "zod";
import { defineContract, defineEvent } from "#bridge/shared/contract.ts";

export const blueprintVisualTypeSchema = z.enum([
  "logo",
  "photo",
  "illustration",
  "icon",
  "background",
  "other",
]);
export type BlueprintVisualType = z.infer<typeof blueprintVisualTypeSchema>;

/** An image to generate for the new app. */
const blueprintVisualSchema = z.object({
  id: z.string(),
  type: blueprintVisualTypeSchema,
  description: z.string(),
  /** What the image model is asked for. */
  prompt: z.string(),
});
export type BlueprintVisual = z.infer<typeof blueprintVisualSchema>;

/** What the model wants to build, for the user to change and approve first. */
const appBlueprintSchema = z.object({
  /** Names the turn whose answer presents it. */
  requestId: z.string(),
  appName: z.string(),
  /** The request that started the blueprint. */
  userPrompt: z.string(),
  attachments: z.array(z.string()).default([]),
  templateId: z.string(),
  themeId: z.string(),
  designDirection: z.string(),
  primaryColor: z.string(),
  visuals: z.array(blueprintVisualSchema).default([]),
});
export type AppBlueprint = z.infer<typeof appBlueprintSchema>;

/** Begins the prompt that gives an approved blueprint to the agent. */
export const approvalOpening = "The app blueprint has been approved.";
/** Stands in it before what the user has written himself. All else may be by the model. */
export const ownWordsOpening = "\n\nOriginal Prompt: ";

const editableBlueprintFieldSchema = z.enum([
  "appName",
  "templateId",
  "themeId",
  "designDirection",
  "primaryColor",
]);
export type EditableBlueprintField = z.infer<typeof editableBlueprintFieldSchema>;

const editableVisualFieldSchema = z.enum(["prompt", "description"]);
export type EditableVisualField = z.infer<typeof editableVisualFieldSchema>;

const chatRef = z.object({ chatId: z.number() });
const visualRef = { chatId: z.number(), visualId: z.string() };

export const appBlueprintContracts = {
  /** The blueprint that waits for the user's approval. */
  getOpen: defineContract({
    channel: "app-blueprint:get-open",
    input: chatRef,
    output: appBlueprintSchema.nullable(),
  }),
  approve: defineContract({
    channel: "app-blueprint:approve",
    input: chatRef,
    output: z.void(),
    invalidates: ({ chatId }) => [{ family: "apps" }, { family: "chat", chatId }],
  }),
  editField: defineContract({
    channel: "app-blueprint:edit-field",
    input: z.object({
      chatId: z.number(),
      field: editableBlueprintFieldSchema,
      value: z.string(),
    }),
    output: z.void(),
  }),
  editVisual: defineContract({
    channel: "app-blueprint:edit-visual",
    input: z.object({ ...visualRef, field: editableVisualFieldSchema, value: z.string() }),
    output: z.void(),
  }),
  addVisual: defineContract({
    channel: "app-blueprint:add-visual",
    input: z.object({
      chatId: z.number(),
      type: blueprintVisualTypeSchema,
      description: z.string(),
      prompt: z.string(),
    }),
    output: z.object({ visualId: z.string() }),
  }),
  removeVisual: defineContract({
    channel: "app-blueprint:remove-visual",
    input: z.object(visualRef),
    output: z.void(),
  }),
};

export const appBlueprintEvents = {
  update: defineEvent({
    channel: "app-blueprint:update",
    payload: z.object({ chatId: z.number(), data: appBlueprintSchema }),
  }),
  visualsUpdate: defineEvent({
    channel: "app-blueprint:visuals-update",
    payload: z.object({
      chatId: z.number(),
      visuals: z.array(blueprintVisualSchema),
      complete: z.boolean().default(false),
    }),
  }),
  approved: defineEvent({ channel: "app-blueprint:approved", payload: chatRef }),
  timeout: defineEvent({ channel: "app-blueprint:timeout", payload: chatRef }),
};
