/*
 * Supplies the Korean texts for Drive sync, the names of the settings sections, changes to images,
 * and toasts. The counted sync results are short fragments without a full stop, unlike whole
 * sentences elsewhere.
 */
import type { base as english } from "../en/home-base.ts";
import type { Translation } from "../text-keys.ts";

/**
 * Korean nouns do not change with number, so conflicts_one and conflicts_other read the same; both
 * keys stay, as the suffix tells the plural forms apart. The image texts put "이미지" after the
 * quoted file name, so the particle follows a known word. errorCommittingFilesChanged has no such
 * noun and writes both forms, "을(를)". The two newlines in otherFilesCommitted set the files off as
 * a paragraph of their own.
 */
export const base: Translation<typeof english> = {
  data: {
    driveSyncEnabled: "Drive 동기화 켜짐 — {{summary}}",
    googleDriveConnected: "Google Drive를 연결했습니다",
    failedConnectGoogleDrive: "Google Drive를 연결하지 못했습니다",
    driveSyncDisabledFiles: "Drive 동기화 꺼짐(파일은 Drive에 유지됨)",
    failedUpdateDriveSync: "Drive 동기화를 업데이트하지 못했습니다",
    syncFailed: "동기화 실패",
  },
  settingsPage: {
    webAutomation: "웹 자동화",
    modelProviders: "모델 제공업체",
    plugins: "플러그인",
    telemetryLabel: "원격 분석",
    agentPermissions: "에이전트 권한",
    general: "일반",
    workflow: "워크플로",
    mediaGeneration: "미디어 생성",
    integrations: "연동",
    experiments: "실험",
    dangerZone: "위험 구역",
    ai: "AI",
  },
  organization: "조직 {{slug}}",
  unknownError: "알 수 없는 오류",
  driveSync: {
    uploaded: "{{count}}개 업로드",
    downloaded: "{{count}}개 다운로드",
    deletedLocal: "로컬에서 {{count}}개 제거",
    deletedRemote: "Drive에서 {{count}}개 제거",
    conflicts_one: "충돌 {{count}}개를 사본으로 보관",
    conflicts_other: "충돌 {{count}}개를 사본으로 보관",
    failed: "{{count}}개 동기화 실패",
    upToDate: "이미 최신 상태",
  },
  media: {
    renamed: '"{{fileName}}" 이미지 이름을 바꿨습니다',
    deleted: '"{{fileName}}" 이미지를 삭제했습니다',
    moved: '"{{fileName}}" 이미지를 옮겼습니다',
  },
  toasts: {
    closeError: "오류 닫기",
    copied: "복사됨",
    copyErrorDetails: "오류 세부 정보 복사",
    errorDetails: "오류 세부 정보",
    errorCommittingFilesChanged:
      "변경된 다른 파일 {{files}}을(를) 커밋하는 중 오류 발생: {{error}}",
    otherFilesCommitted: "아직 어떤 버전에도 없던 변경 사항을 함께 커밋했습니다:\n\n{{files}}",
    inputRequired: "입력 필요",
  },
};
