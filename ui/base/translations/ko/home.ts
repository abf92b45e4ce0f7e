/*
 * Assembles the Korean home texts into one tree: phrases for apps, imports, themes, prompts, help
 * and screenshots are written in place, and thirteen sections are taken from sibling modules. The
 * sections are values needed at run time, while the English tree is imported for its type alone.
 * Nothing is computed here, and the order of the keys has no effect on what a key yields, so the
 * folder texts can stand among the sections, near the end.
 */
import type { home as english } from "../en/home.ts";
import type { Translation } from "../text-keys.ts";
import { integrations } from "./home-integrations.ts";
import { preview } from "./home-preview.ts";
import { browser } from "./home-browser.ts";
import { files } from "./home-files.ts";
import { library } from "./home-library.ts";
import { navigation } from "./home-navigation.ts";
import { tests } from "./home-tests.ts";
import { automation } from "./home-automation.ts";
import { machines } from "./home-machines.ts";
import { base } from "./home-base.ts";
import { app } from "./home-app.ts";
import { shell } from "./home-shell.ts";
import { shared } from "./home-shared.ts";

/**
 * A Korean particle depends on the last sound of the word before it, which is unknown for an
 * inserted value. Texts that attach one directly to a slot therefore write both forms, "을(를)",
 * "이(가)" or "(으)로": the name "Blog" gives "Blog을(를) 가져왔습니다". Where a fixed noun follows the slot,
 * one form is enough, as in "{{folderName}} 폴더로" or "{{template}} 템플릿으로"; removing that noun would
 * call for both forms again. Sections enter by shorthand, so an import's name is its key, and this
 * help stays apart from any texts inside shell.
 */
export const home: Translation<typeof english> = {
  openInNewWindow: "새 창에서 열기",
  mentionFileInChat: "채팅에서 언급",
  buildingApp: "앱을 만드는 중",
  settingUp: "Morvint Studio가 앱을 준비하고 있습니다.",
  mightTakeMoment: "잠시 시간이 걸릴 수 있습니다.",
  moreIdeas: "아이디어 더 보기",

  failedCreateApp: "앱을 만들지 못했습니다: {{error}}",
  failedCreateChat: "채팅을 만들지 못했습니다: {{error}}",
  failedFinishSetup: "앱은 만들었지만 설정에 실패했습니다: {{error}}",
  startingChat: "채팅을 시작하는 중",
  creatingNewChat: "Morvint Studio가 앱에 새 채팅을 만들고 있습니다.",
  whatsNew: "버전 {{version}}의 새로운 기능",
  releaseNotesTitle: "버전 {{version}} 릴리스 노트",
  importApp: "앱 가져오기",
  importAppDescription: "폴더 또는 GitHub에서 앱을 가져옵니다.",
  importRunsCode:
    "앱을 열면 앱의 코드와 패키지의 스크립트가 이 컴퓨터에서 바로 실행됩니다. 신뢰하는 앱만 가져오세요.",
  importExperimentalWithoutHelp: "가져오기는 실험적인 기능입니다.",
  importExperimental: "가져오기는 실험적 기능입니다. 문제가 생기면 도움말에서 알려 주세요.",
  localFolder: "로컬 폴더",

  yourGithubRepos: "내 GitHub 저장소",
  githubUrl: "GitHub URL",
  selectFolder: "폴더 선택",
  selectingFolder: "폴더 선택 중...",
  selectedFolder: "선택한 폴더:",
  clearSelection: "선택 지우기",
  copyToVelkrinStudioApps: "Morvint Studio Projects 폴더로 복사",
  appNameExists: "같은 이름의 앱이 이미 있습니다. 다른 이름을 선택하세요.",
  appName: "앱 이름",
  appNameOptional: "앱 이름(선택)",
  enterNewAppName: "새 앱의 이름을 입력하세요",
  leaveEmptyForRepo: "비워 두면 저장소 이름을 사용합니다",
  advancedOptions: "고급 옵션",
  installCommand: "설치 명령",
  startCommand: "시작 명령",
  bothCommandsRequired: "두 명령을 모두 입력하거나 모두 비워 두세요.",
  noAiRulesFound: "AI_RULES.md가 없습니다.",
  importingApp: "앱을 가져오는 중...",
  import: "가져오기",
  noRepositoriesFound: "저장소가 없습니다",
  repositoryUrl: "저장소 URL",
  repositoryUrlPlaceholder: "https://github.com/user/repo.git",
  appImportedWithRules: "앱을 가져왔습니다. Morvint Studio가 AI_RULES.md를 작성하고 있습니다.",
  appImported: "앱을 가져왔습니다",
  successfullyImported: "{{name}}을(를) 가져왔습니다",
  successfullyImportedWithAdjustedFolder: "{{name}}을(를) {{folderName}} 폴더로 가져왔습니다",
  failedFetchRepos: "저장소 목록을 불러오지 못했습니다",
  failedCheckAppName: "앱 이름을 확인하지 못했습니다: {{error}}",
  failedImportRepo: "저장소를 가져오지 못했습니다: {{error}}",
  createNewApp: "새 앱 만들기",
  createAppUsingTemplate: "{{template}} 템플릿으로 앱을 만듭니다.",
  enterAppName: "앱 이름을 입력하세요",
  appNameAlreadyExists: "같은 이름의 앱이 이미 있습니다.",
  createApp: "앱 만들기",
  forceCloseDetected: "Morvint Studio가 정상적으로 종료되지 않았습니다",
  forceCloseDescription: "지난 세션이 예기치 않게 끝났습니다. 이런 일이 계속되면 신고해 주세요.",

  noDiagnosticData: "기록된 진단 데이터가 없습니다.",
  processMetrics: "Morvint Studio",
  memory: "메모리:",
  cpu: "CPU:",
  systemMetrics: "시스템",
  communityCodeNotice: "커뮤니티 코드",
  communityCodeWarning: "이 템플릿은 Morvint Studio가 아니라 커뮤니티에서 만들었습니다.",
  communityCodeRisk: "이 코드는 내 컴퓨터에서 실행되며 해를 끼칠 수 있습니다.",
  communityCodeReview: "코드를 검토하고 작성자를 신뢰할 때만 계속하세요.",
  deleteItemTitle: "{{itemType}}을(를) 삭제할까요?",
  deleteItemConfirmation: '"{{itemName}}"을(를) 삭제할까요? 이 작업은 되돌릴 수 없습니다.',
  setup: {
    buildNewApp: "새 앱 만들기",
  },
  customTheme: {
    title: "사용자 지정 테마 만들기",
    description: "직접 설정하거나 AI로 생성하여 사용자 지정 테마를 만듭니다.",
  },
  editTheme: {
    title: "테마 편집",
    description: "사용자 지정 테마의 설정과 프롬프트를 수정합니다.",
  },
  prompt: {
    createTitle: "새 프롬프트 만들기",
    createDescription: "라이브러리에 새 프롬프트 템플릿을 만듭니다.",
    editTitle: "프롬프트 편집",
    editDescription: "프롬프트 템플릿을 편집합니다.",
  },
  help: {
    needHelp: "Morvint Studio 사용에 도움이 필요하신가요?",
    helpOptions: "도움이 필요하거나 문제를 신고하려면 다음 방법을 이용하세요.",

    openDocs: "문서 열기",

    reportBug: "버그 신고",

    preparingReport: "신고서 준비 중...",
    uploadChatSession: "채팅 세션 업로드",

    preparingUpload: "업로드 준비 중...",
    failedToLoadChatSession: "채팅 세션을 불러오지 못했습니다. 다시 시도하거나 직접 신고해 주세요.",

    conversationLogged:
      "이 대화는 기록되어 제품 개선에 사용될 수 있습니다. 민감한 정보는 입력하지 마세요.",
    typeQuestion: "질문을 입력하세요...",
    sending: "보내는 중...",
    send: "보내기",
    uploadComplete: "업로드 완료",

    okToUpload: "채팅 세션을 업로드할까요?",
    reviewSubmission:
      "제출할 정보를 검토하세요. 채팅 메시지, 시스템 정보, 코드베이스 스냅샷이 포함됩니다.",
    chatMessages: "채팅 메시지",

    codebaseSnapshot: "코드베이스 스냅샷",
    systemInformation: "시스템 정보",

    logs: "로그",
    upload: "업로드",
  },
  screenshot: {
    takeScreenshot: "스크린샷을 찍을까요?",
    takeScreenshotRecommended: "스크린샷 찍기(추천)",
    betterResponses: "이렇게 하면 더 정확하고 빠른 답변을 받을 수 있습니다!",
    fileWithoutScreenshot: "스크린샷 없이 버그 신고",
    mightNotHelp: "답변은 드리지만 도움이 충분하지 않을 수 있습니다.",

    capturedToClipboard: "스크린샷을 클립보드에 복사했습니다! GitHub 이슈에 붙여넣으세요.",
    createGithubIssue: "GitHub 이슈 만들기",
  },
  preview,
  integrations,

  browser,
  files,
  library,
  navigation,
  shared,
  appFolderPreview: "앱 폴더 이름은 {{folderName}}이(가) 됩니다.",
  folderSanitizedPreview: "폴더 이름은 {{folderName}}이(가) 됩니다.",
  renameFolderCollision: "{{folderName}} 폴더가 이미 있습니다.",
  renameFolderDescription: "폴더 이름이 {{folderName}}(으)로 바뀝니다.",
  tests,
  automation,
  machines,
  base,
  app,
  shell,
  lastKnownState: "마지막으로 확인된 상태: {{date}}",
};
