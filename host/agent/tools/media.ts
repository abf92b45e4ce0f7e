import { z } from "zod";
import { formatResponseTag } from "#bridge/shared/response-tags/format.ts";
import type { ModelSelection, UserSettings } from "#bridge/shared/settings-record.ts";
import { saveMediaFile } from "#host/apps/files/save-media-file.ts";
import { readSettings } from "#host/core/settings/index.ts";
import type { MediaGenerators } from "../services.ts";
import { type AgentTool, defineTool } from "../tool-set/tool.ts";

interface Medium {
  kind: "image" | "video";
  description: string;
  setting: "selectedImageModel" | "selectedVideoModel";
  generate(
    model: ModelSelection,
    settings: UserSettings,
    prompt: string,
  ): Promise<{ base64: string; extension: string }>;
}

let lastStamp = 0;

export function createMediaTools(generators: MediaGenerators): AgentTool[] {
  return [
    defineMediaTool({
      kind: "image",
      description: "Generate an image asset for the app.",
      setting: "selectedImageModel",
      generate: async (...args) => ({
        ...(await generators.generateImageWithModel(...args)),
        extension: "png",
      }),
    }),
    defineMediaTool({
      kind: "video",
      description: "Generate a video asset for the app.",
      setting: "selectedVideoModel",
      async generate(...args) {
        const { base64, mediaType } = await generators.generateVideoWithModel(...args);
        return { base64, extension: videoExtensionOf(mediaType) };
      },
    }),
  ];
}

function defineMediaTool({ kind, description, setting, generate }: Medium): AgentTool {
  return defineTool({
    name: `generate_${kind}`,
    description,
    input: z.object({ prompt: z.string().describe(`The prompt for the ${kind}`) }),
    failure: () => `Failed to generate ${kind}`,
    async run({ prompt }, { appPath }) {
      const settings = readSettings();
      const model = settings[setting];
      if (!model)
        throw new Error(`No ${kind} model selected. Choose one in Settings → Media Generation.`);
      const { base64, extension } = await generate(model, settings, prompt);
      // The calls of one step may finish within the same millisecond.
      lastStamp = Math.max(Date.now(), lastStamp + 1);
      const name = `${kind}_${lastStamp}.${extension}`;
      const { relativePath: path } = await saveMediaFile(
        appPath,
        name,
        Buffer.from(base64, "base64"),
      );
      return [
        `Successfully generated ${kind} for prompt: "${prompt}".`,
        `Saved to: ${path}`,
        "You MUST now present this to the user by rendering exactly this markdown block:",
        formatResponseTag(`${kind}-generation`, { prompt, path }),
      ].join("\n\n");
    },
  });
}

function videoExtensionOf(mediaType: string): string {
  if (/webm/i.test(mediaType)) return "webm";
  return /quicktime|mov/i.test(mediaType) ? "mov" : "mp4";
}
