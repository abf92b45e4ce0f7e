/*
 * Assembles the Simplified Chinese `home` namespace: texts for creating, importing and deleting
 * apps, for help and bug reports, and the groups of thirteen neighbouring modules. i18next gets
 * the finished tree through the loader of `translator.ts`, which hands over one namespace at a
 * time. Views keep their earlier texts until that has happened, then render again with these.
 * Should a key be absent at run time, i18next falls back to the English text, so a gap shows as a
 * foreign sentence and not as an error.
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
 * Placeholders move to where Chinese needs them: `version` "2.1" makes `whatsNew` "版本 2.1 的新内容",
 * with the value in the middle. `lastKnownState` names no format for `{{date}}`, so the caller
 * passes a date that is already written out. `importExperimental` quotes “帮助”, the same word that
 * `app.help` shows; a change to one should consider the other. `appNameExists` also asks for
 * another name, while `appNameAlreadyExists` just states the clash, so they are not
 * interchangeable. `repositoryUrlPlaceholder` is a sample address and stays the same in each
 * language.
 */
export const home: Translation<typeof english> = {
  openInNewWindow: "在新窗口中打开",
  mentionFileInChat: "在聊天中提及",
  buildingApp: "正在构建你的应用",
  settingUp: "Morvint Studio 正在设置你的应用。",
  mightTakeMoment: "这可能需要一点时间。",
  moreIdeas: "更多点子",

  failedCreateApp: "创建应用失败：{{error}}",
  failedFinishSetup: "应用已创建，但设置失败：{{error}}",
  whatsNew: "版本 {{version}} 的新内容",
  releaseNotesTitle: "版本 {{version}} 的发布说明",
  importApp: "导入应用",
  importAppDescription: "从文件夹或 GitHub 导入应用。",
  importRunsCode:
    "打开应用后，它的代码及其软件包的脚本会立即在这台电脑上运行。请只导入你信任的应用。",
  importExperimentalWithoutHelp: "导入功能仍处于实验阶段。",
  importExperimental: "导入是实验性功能。如果出现问题，请通过“帮助”报告。",
  localFolder: "本地文件夹",

  yourGithubRepos: "你的 GitHub 仓库",
  githubUrl: "GitHub URL",
  selectFolder: "选择文件夹",
  selectingFolder: "正在选择文件夹...",
  selectedFolder: "已选文件夹：",
  clearSelection: "清除选择",
  copyToVelkrinStudioApps: "复制到 Morvint Studio 项目文件夹",
  appNameExists: "已存在同名应用。请选择其他名称。",
  appName: "应用名称",
  appNameOptional: "应用名称（可选）",
  enterNewAppName: "输入新应用的名称",
  leaveEmptyForRepo: "留空则使用仓库名称",
  advancedOptions: "高级选项",
  installCommand: "安装命令",
  startCommand: "启动命令",
  bothCommandsRequired: "请同时输入两个命令，或都不输入。",
  noAiRulesFound: "没有找到 AI_RULES.md。",
  importingApp: "正在导入应用...",
  import: "导入",
  noRepositoriesFound: "没有找到仓库",
  repositoryUrl: "仓库 URL",
  repositoryUrlPlaceholder: "https://github.com/user/repo.git",
  appImportedWithRules: "应用已导入。Morvint Studio 正在编写它的 AI_RULES.md。",
  appImported: "应用已导入",
  successfullyImported: "已导入 {{name}}",
  successfullyImportedWithAdjustedFolder: "已将 {{name}} 导入文件夹 {{folderName}}",
  failedFetchRepos: "加载你的仓库失败",
  failedCheckAppName: "检查应用名称失败：{{error}}",
  failedImportRepo: "导入仓库失败：{{error}}",
  createNewApp: "创建新应用",
  createAppUsingTemplate: "使用模板 {{template}} 创建应用。",
  enterAppName: "输入应用名称",
  appNameAlreadyExists: "已存在同名应用。",
  appFolderPreview: "应用的文件夹将命名为 {{folderName}}。",
  folderSanitizedPreview: "文件夹将命名为 {{folderName}}。",
  renameFolderCollision: "已存在名为 {{folderName}} 的文件夹。",
  renameFolderDescription: "文件夹将重命名为 {{folderName}}。",
  createApp: "创建应用",
  forceCloseDetected: "Morvint Studio 上次未正常关闭",
  forceCloseDescription: "上次会话意外结束。如果反复发生，请向我们报告。",

  noDiagnosticData: "没有记录诊断数据。",
  processMetrics: "Morvint Studio",
  memory: "内存：",
  cpu: "CPU:",
  systemMetrics: "系统",
  communityCodeNotice: "社区代码",
  communityCodeWarning: "此模板来自社区，不是由 Morvint Studio 提供的。",
  communityCodeRisk: "它的代码会在你的电脑上运行，可能造成损害。",
  communityCodeReview: "请检查代码，仅在信任作者时继续。",
  deleteItemTitle: "删除 {{itemType}}？",
  deleteItemConfirmation: "确定要删除“{{itemName}}”吗？此操作无法撤销。",
  setup: {
    buildNewApp: "构建新应用",
  },
  customTheme: {
    title: "创建自定义主题",
    description: "通过手动配置或 AI 生成来创建自定义主题。",
  },
  editTheme: {
    title: "编辑主题",
    description: "修改自定义主题的设置和提示词。",
  },
  prompt: {
    createTitle: "创建新提示词",
    createDescription: "为你的资料库创建新的提示词模板。",
    editTitle: "编辑提示词",
    editDescription: "编辑你的提示词模板。",
  },
  help: {
    needHelp: "需要 Morvint Studio 的帮助吗？",
    helpOptions: "如果你需要帮助或想报告问题，可以选择：",

    openDocs: "打开文档",

    reportBug: "报告错误",

    preparingReport: "正在准备报告...",
    uploadChatSession: "上传聊天会话",

    preparingUpload: "正在准备上传...",
    failedToLoadChatSession: "加载聊天会话失败。请重试或手动报告。",

    conversationLogged: "此对话可能会被记录并用于改进产品。请不要在这里输入任何敏感信息。",
    typeQuestion: "输入你的问题...",
    sending: "发送中...",
    send: "发送",
    uploadComplete: "上传完成",

    okToUpload: "可以上传聊天会话吗？",
    reviewSubmission: "请检查将要提交的信息。其中包括你的聊天消息、系统信息和代码库快照。",
    chatMessages: "聊天消息",

    codebaseSnapshot: "代码库快照",
    systemInformation: "系统信息",

    logs: "日志",
    upload: "上传",
  },
  screenshot: {
    takeScreenshot: "要截图吗？",
    takeScreenshotRecommended: "截图（推荐）",
    betterResponses: "这样你会得到更好、更快的回复！",
    fileWithoutScreenshot: "不附截图提交错误报告",
    mightNotHelp: "我们仍会尽力回复，但可能帮不上太多。",

    capturedToClipboard: "截图已复制到剪贴板！请粘贴到 GitHub issue 中。",
    createGithubIssue: "创建 GitHub issue",
  },
  preview,
  integrations,

  browser,
  files,
  library,
  navigation,
  shared,
  failedCreateChat: "创建聊天失败：{{error}}",
  startingChat: "正在开始聊天",
  creatingNewChat: "Morvint Studio 正在您的应用中创建新聊天。",
  tests,
  automation,
  machines,
  base,
  app,
  shell,
  lastKnownState: "最后已知状态：{{date}}",
};
