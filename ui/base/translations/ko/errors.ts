/*
 * Gives the Korean error messages, some fixed and some ending in a reason that is filled in.
 */
import type { errors as english } from "../en/errors.ts";
import type { Translation } from "../text-keys.ts";

/**
 * The reason follows a colon, so no Korean particle has to fit its last sound: "timeout" in
 * failedToLoad gives "불러오지 못했습니다: timeout".
 */
export const errors: Translation<typeof english> = {
  unknown: "알 수 없는 오류가 발생했습니다",
  failedToCreate: "만들지 못했습니다: {{error}}",
  failedToUpdate: "업데이트하지 못했습니다: {{error}}",
  failedToDelete: "삭제하지 못했습니다: {{error}}",
  failedToLoad: "불러오지 못했습니다: {{error}}",
  networkError: "네트워크 오류가 발생했습니다. 연결을 확인하세요.",
  copyError: "오류 메시지 복사",
  errorOccurred: "오류가 발생했습니다",
};
