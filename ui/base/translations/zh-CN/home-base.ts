/*
 * Gives the Simplified Chinese texts that `home.ts` beside it mounts as `base`: Drive sync,
 * settings sections, media and toasts.
 */
import type { base as english } from "../en/home-base.ts";
import type { Translation } from "../text-keys.ts";

/**
 * Chinese has one plural form, so i18next picks `conflicts_other` for a count of 1 as well as 3.
 * `conflicts_one` still has to be there, since the type copies the English names, and needs the
 * same placeholders. Callers ask for `conflicts` without an ending. `uploaded` and its neighbours
 * have no plural forms: there `count` is just a number put into the one text.
 */
export const base: Translation<typeof english> = {
  data: {
    driveSyncEnabled: "已启用 Drive 同步——{{summary}}",
    googleDriveConnected: "Google Drive 已连接",
    failedConnectGoogleDrive: "无法连接 Google Drive",
    driveSyncDisabledFiles: "Drive 同步已停用（文件保留在 Drive 上）",
    failedUpdateDriveSync: "无法更新 Drive 同步",
    syncFailed: "同步失败",
  },
  settingsPage: {
    webAutomation: "网页自动化",
    modelProviders: "模型提供商",
    plugins: "插件",
    telemetryLabel: "遥测",
    agentPermissions: "智能体权限",
    general: "常规",
    workflow: "工作流",
    mediaGeneration: "媒体生成",
    integrations: "集成",
    experiments: "实验功能",
    dangerZone: "危险区域",
    ai: "AI",
  },
  organization: "组织 {{slug}}",
  unknownError: "未知错误",
  driveSync: {
    uploaded: "上传 {{count}} 个",
    downloaded: "下载 {{count}} 个",
    deletedLocal: "本地移除 {{count}} 个",
    deletedRemote: "Drive 上移除 {{count}} 个",
    conflicts_one: "{{count}} 个冲突已保留为副本",
    conflicts_other: "{{count}} 个冲突已保留为副本",
    failed: "{{count}} 个无法同步",
    upToDate: "已是最新",
  },
  media: {
    renamed: "已重命名图片“{{fileName}}”",
    deleted: "已删除图片“{{fileName}}”",
    moved: "已移动图片“{{fileName}}”",
  },
  toasts: {
    closeError: "关闭错误",
    copied: "已复制",
    copyErrorDetails: "复制错误详情",
    errorDetails: "错误详情",
    errorCommittingFilesChanged: "提交其他已更改的文件 {{files}} 时出错：{{error}}",
    otherFilesCommitted: "尚未包含在任何版本中的更改已一并提交：\n\n{{files}}",
    inputRequired: "需要输入",
  },
};
