/*
 * Builds the tool with which a model proposes a new app and then hands over to the user. The input
 * schema offers template and theme ids from the built-in lists, and a run fills gaps from the
 * settings. One data object then goes three ways: it is presented for the chat, sent to the
 * windows as an event and, in part, written into the reply as a tag. Ending the turn comes last,
 * so that the approved blueprint can arrive as the next user message.
 */
import { randomUUID } from "node:crypto";
import { z } from "zod";
import {
  type AppBlueprint,
  appBlueprintEvents,
  blueprintVisualTypeSchema,
} from "#bridge/contracts/app-blueprint.ts";
import { broadcastToWindows } from "#bridge/host/broadcast.ts";
import { formatResponseTag } from "#bridge/shared/response-tags/format.ts";
import { presentBlueprint } from "#host/apps/app-blueprints.ts";
import { builtInThemes } from "#host/apps/built-in-themes.ts";
import { toAttachmentRef } from "#host/apps/files/media-manifest.ts";
import { listBuiltInTemplates } from "#host/apps/templates/catalog.ts";
import type { TurnToolContext } from "#host/chat/stream/agent-tools.ts";
import { defineTool } from "../../tool-set/tool.ts";

const idsOf = (records: readonly { id: string }[]) => records.map(({ id }) => id);

/**
 * Being a function, it reads the template list anew for each tool that is created, not once when
 * the module loads.
 */
const defineInput = () =>
  z.object({
    app_name: z.string().trim().min(1).describe("A creative name for the app."),
    design_direction: z.string().describe("The look and feel, in one or two sentences."),
    primary_color: z.string().describe("A hex color, such as #0F766E."),
    template_id: z
      .enum(idsOf(listBuiltInTemplates()))
      .describe("Only when the user named a stack.")
      .optional(),
    theme_id: z.enum(idsOf(builtInThemes)).describe("Only when the user named a theme.").optional(),
    visuals: z
      .array(
        z.object({
          type: blueprintVisualTypeSchema,
          description: z.string().describe("What the image is for."),
          prompt: z.string().describe("A detailed prompt for an image model."),
        }),
      )
      .describe("The images that the app needs.")
      .optional(),
  });

export const createWriteAppBlueprintTool = (turn: TurnToolContext) =>
  defineTool({
    name: "write_app_blueprint",
    effect: "acts",
    description:
      "Present the blueprint of a new app for the user to review and approve. Ends your turn; the approved blueprint arrives in the next user message.",
    input: defineInput(),
    failure: () => "Error writing app blueprint",
    run(input) {
      const { chatId, settings } = turn;
      // What the model leaves out falls back to the settings: with neither theme_id nor
      // selectedThemeId, themeId becomes "default", while templateId has no such last resort. Each
      // visual gets a fresh id here, since the schema asks the model for none.
      const data: AppBlueprint = {
        requestId: turn.requestId,
        appName: input.app_name,
        userPrompt: turn.prompt,
        attachments: turn.attachmentNames.map(toAttachmentRef),
        templateId: input.template_id ?? settings.selectedTemplateId,
        themeId: input.theme_id ?? settings.selectedThemeId ?? "default",
        designDirection: input.design_direction,
        primaryColor: input.primary_color,
        visuals: (input.visuals ?? []).map((visual) => ({ id: randomUUID(), ...visual })),
      };
      presentBlueprint(chatId, data);
      broadcastToWindows(appBlueprintEvents.update.channel, { chatId, data });
      // The tag repeats only some fields: the user's prompt, the attachments and the visuals
      // travel in data alone.
      turn.writeTag(
        formatResponseTag("app-blueprint", {
          "app-name": data.appName,
          template: data.templateId,
          theme: data.themeId,
          "design-direction": data.designDirection,
          "primary-color": data.primaryColor,
          complete: "true",
        }),
      );
      turn.endTurn();
      return "The blueprint is shown to the user for approval.";
    },
  });
