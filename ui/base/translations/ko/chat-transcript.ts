/*
 * Holds the Korean transcript texts for submitted answers and for starting a chat.
 */
import type { transcript as english } from "../en/chat-transcript.ts";
import type { Translation } from "../text-keys.ts";

export const transcript: Translation<typeof english> = {
  list: { answersSubmitted: "답변을 제출했습니다", sendAMessageToGet: "메시지를 보내 시작하세요" },
};
