/*
 * Supplies the Korean texts for the error page, the main places of the app and the chat page with
 * its panels, as plain data shaped by the type of the English section.
 */
import type { app as english } from "../en/home-app.ts";
import type { Translation } from "../text-keys.ts";

/**
 * The <b> pair in reopenTip is markup within the text, so both tags must survive an edit.
 * manageApp puts the name before a bare noun and so needs no particle: "Blog" gives "Blog 관리".
 */
export const app: Translation<typeof english> = {
  routes: {
    reopenTip: "<b>팁:</b> 임시 해결 방법으로 Morvint Studio를 닫았다가 다시 열어 보세요.",
    sorryShouldntHappened: "죄송합니다. 문제가 발생했습니다!",
    thereErrorLoadingApp: "앱을 불러오는 중 오류가 발생했습니다...",
    errorName: "오류 이름:",
    errorMessage: "오류 메시지:",
    preparingReport: "보고서를 준비하는 중...",
    reportBug: "버그 신고",
  },
  manageApp: "{{name}} 관리",
  noAppSelected: "선택한 앱 없음",
  manageStudio: "{{label}} Studio",
  places: "이동",
  coworkers: "협업 봇",
  planner: "플래너",
  settings: "설정",
  library: "라이브러리",
  help: "도움말",
  chatPage: {
    hidePreview: "미리보기 숨기기",
    showPreview: "미리보기 표시",
    chat: "채팅",
    getNotifiedAboutChat: "채팅 이벤트 알림을 받으세요.",
    enable: "사용",
    app: "앱",
    files: "파일",
    browser: "브라우저",
    browserActive: "브라우저 사용 중",
    interactiveSession: "대화형 세션",
    workspaceFiles: "작업 공간 파일",
  },
};
