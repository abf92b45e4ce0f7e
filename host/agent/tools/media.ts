/*
 * Makes the image and the video tool from one definition, to which a `Medium` adds what differs:
 * the setting, the number of free calls and the function that generates. A call is counted, asks
 * for consent if it is past the limit, generates, and saves the file in the app's folder. Its
 * result is a text with the path and a tag that the model has to repeat for the user.
 */
import { z } from "zod";
import { formatResponseTag } from "#bridge/shared/response-tags/format.ts";
import type { ModelSelection, UserSettings } from "#bridge/shared/settings-record.ts";
import { nextMediaTimestamp, saveMediaFile } from "#host/apps/files/save-media-file.ts";
import { writeInFolder } from "#host/apps/work-in-folder.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { generateImageWithModel } from "#host/models/media/image-model.ts";
import { generateVideoWithModel } from "#host/models/media/video-model.ts";
import { type AgentTool, defineTool } from "../tool-set/tool.ts";

interface Medium {
  kind: "image" | "video";
  description: string;
  setting: "selectedImageModel" | "selectedVideoModel";
  /**
   * So many of one answer need no consent. Each costs money, and all start at once: a text that the model
   * reads may have it make hundreds.
   */
  unaskedCalls: number;
  generate(
    model: ModelSelection,
    settings: UserSettings,
    prompt: string,
    abortSignal: AbortSignal | undefined,
  ): Promise<{ base64: string; extension: string }>;
}

export const generateImageTool = defineMediaTool({
  kind: "image",
  description: "Generate an image asset for the app.",
  setting: "selectedImageModel",
  unaskedCalls: 20,
  generate: async (...args) => ({ ...(await generateImageWithModel(...args)), extension: "png" }),
});

export const generateVideoTool = defineMediaTool({
  kind: "video",
  description: "Generate a video asset for the app.",
  setting: "selectedVideoModel",
  unaskedCalls: 3,
  async generate(...args) {
    const { base64, mediaType } = await generateVideoWithModel(...args);
    return { base64, extension: videoExtensionOf(mediaType) };
  },
});

function defineMediaTool(medium: Medium): AgentTool {
  const { kind, description, setting, unaskedCalls, generate } = medium;
  // One map for each tool, keyed by request, so images and videos of the same answer are counted
  // apart.
  const callsOfTurns = new Map<string, number>();
  return defineTool({
    name: `generate_${kind}`,
    effect: "acts",
    runsBeside: true,
    mayAsk: true,
    beginsItself: true,
    topic: "media",
    isEssential: true,
    isUsable: ({ settings }) => settings[setting] !== undefined,
    description,
    input: z.object({ prompt: z.string().describe(`The prompt for the ${kind}`) }),
    failure: () => `Failed to generate ${kind}`,
    async run({ prompt }, { appId, requestId, abortSignal, ask, begin }) {
      // Nothing is awaited between reading and storing the count, so calls that run side by side
      // get different numbers. Five video calls get 1 to 5, and 4 and 5 ask. A call that is then
      // refused has been counted too.
      const number = (callsOfTurns.get(requestId) ?? 0) + 1;
      callsOfTurns.set(requestId, number);
      if (number > unaskedCalls)
        await ask({
          description: `Generate ${kind} number ${number} of this answer. Your provider may charge you for each.`,
          shown: { prompt },
        });
      // The result of `ask` is not looked at, so a refusal has to arrive as an error to stop the
      // code from here on.
      begin();
      // Read only now, as the model may have been changed or removed since `isUsable` looked, for
      // instance while the question was open.
      const settings = readSettings();
      const model = settings[setting];
      if (!model)
        throw new Error(`No ${kind} model selected. Choose one in Settings → Media Generation.`);
      const { base64, extension } = await generate(model, settings, prompt, abortSignal);
      const name = `${kind}_${nextMediaTimestamp()}.${extension}`;
      // The folder is taken only once the bytes are there, so a long generation does not run
      // inside `writeInFolder`.
      const { relativePath: path } = await writeInFolder(appId, `generate-${kind}`, (folder) =>
        saveMediaFile(folder, name, Buffer.from(base64, "base64")),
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
  // What is not recognised counts as mp4: "video/webm" gives webm, "video/quicktime" gives mov,
  // "video/mp4" falls through.
  if (/webm/i.test(mediaType)) return "webm";
  return /quicktime|mov/i.test(mediaType) ? "mov" : "mp4";
}
