/*
 * Gives the Simplified Chinese texts for the `list` group of the chat transcript.
 */
import type { transcript as english } from "../en/chat-transcript.ts";
import type { Translation } from "../text-keys.ts";

export const transcript: Translation<typeof english> = {
  list: { answersSubmitted: "回答已提交", sendAMessageToGet: "发送消息即可开始" },
};
