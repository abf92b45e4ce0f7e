/*
 * Gives the Simplified Chinese texts that `home.ts` beside it mounts as `app`, from the error page
 * to the chat page.
 */
import type { app as english } from "../en/home-app.ts";
import type { Translation } from "../text-keys.ts";

/**
 * The `<b>` in `reopenTip` is a mark in the form that `richText` splits at, not HTML: with an
 * element for `b`, "提示：" becomes its content, without one the tags show as text. It has to stay
 * because the catalog test compares marks as well as placeholders.
 */
export const app: Translation<typeof english> = {
  routes: {
    reopenTip: "<b>提示：</b>可以先关闭并重新打开 Morvint Studio，作为临时解决办法。",
    sorryShouldntHappened: "抱歉，出了点问题！",
    thereErrorLoadingApp: "加载应用时出错...",
    errorName: "错误名称：",
    errorMessage: "错误消息：",
    preparingReport: "正在准备报告...",
    reportBug: "报告错误",
  },
  manageApp: "管理 {{name}}",
  noAppSelected: "未选择应用",
  manageStudio: "{{label}} Studio",
  places: "位置",
  coworkers: "协作者",
  planner: "规划器",
  settings: "设置",
  library: "资料库",
  help: "帮助",
  chatPage: {
    hidePreview: "隐藏预览",
    showPreview: "显示预览",
    chat: "聊天",
    getNotifiedAboutChat: "接收聊天事件通知。",
    enable: "启用",
    app: "应用",
    files: "文件",
    browser: "浏览器",
    browserActive: "浏览器活动中",
    interactiveSession: "交互式会话",
    workspaceFiles: "工作区文件",
  },
};
