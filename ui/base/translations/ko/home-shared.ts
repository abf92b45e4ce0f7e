/*
 * Gives the Korean texts for switching a request to agent mode and for the form that saves a
 * theme.
 */
import type { shared as english } from "../en/home-shared.ts";
import type { Translation } from "../text-keys.ts";

/**
 * The explanation is followed by a space and a new sentence, so it has to be a whole sentence with
 * its own full stop.
 */
export const shared: Translation<typeof english> = {
  switchToAgentMode: "에이전트 모드로 전환할까요?",
  continueWillSendThisRequest: "{{explanation}} 계속하면 이 요청을 에이전트 모드로 보냅니다.",
  continueInAgentMode: "에이전트 모드로 계속",
  themes: {
    themeName: "테마 이름",
    descriptionOptional: "설명(선택 사항)",
    aBriefDescriptionOfYour: "테마에 대한 간단한 설명",
    saveTheme: "테마 저장",
  },
};
