/*
 * Gives the Korean messages for refused queue changes and chat submissions, failed reports and
 * cancellations, and attachments or prompts beyond their limits.
 */
import type { machines as english } from "../en/home-machines.ts";
import type { Translation } from "../text-keys.ts";

/**
 * In tooMany the limit is a number of files: 5 gives "최대 5개까지". In the two size messages the same
 * slot takes a size with its unit, and "이하" means that a size equal to the limit still fits. In
 * promptTooLong, the word "number" after the comma names a format, so it is not translated.
 */
export const machines: Translation<typeof english> = {
  queueChangedElsewhere: "다른 창에서 채팅 대기열이 변경되었습니다",
  queueRequestRejected: "채팅 대기열 요청이 거부되었습니다: {{reason}}",
  queueChangeRejected: "채팅 대기열 변경이 거부되었습니다",
  submissionRejected: "채팅 전송이 거부되었습니다",
  submissionRejectedBecause: "채팅 전송이 거부되었습니다: {{reason}}",
  reportFailed: "채팅 오류를 보고하지 못했습니다",
  cancelFailed: "채팅을 취소하지 못했습니다",
  attachments: {
    tooMany: "한 번에 파일을 최대 {{limit}}개까지 첨부할 수 있습니다.",
    tooLarge: "{{name}}의 크기는 {{size}}입니다. 첨부 파일은 각각 {{limit}} 이하여야 합니다.",
    togetherTooLarge: "첨부 파일의 합계는 {{size}}입니다. 모두 합해 {{limit}} 이하여야 합니다.",
  },
  promptTooLong: "프롬프트가 {{limit, number}}자를 넘습니다.",
};
