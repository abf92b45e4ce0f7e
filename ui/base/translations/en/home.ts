/*
 * Gathers the English texts of the `home` namespace in one object: its own entries for creating,
 * importing and deleting apps, for help and for screenshots, and the groups imported here. Each
 * group stays nested under its import name, so the copy button's label is found as
 * `base.toasts.copied` inside this namespace, or with the prefix `home:` from outside it. The
 * index file puts the result beside the other namespaces, and the Spanish groups take their types
 * from the single files.
 */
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
 * The shorthand entries near the end make the import names part of the keys, so renaming an import
 * changes the path of its texts. Since groups are nested and not spread, equal names do not
 * collide: `help.preparingReport` and `app.routes.preparingReport` are separate texts. Names in
 * double braces are filled in by the caller and must match what it passes: with `name` "shop" and
 * `folderName` "shop-2", the text for an adjusted folder reads "shop imported into the folder
 * shop-2". `as const` keeps the literal strings in the type instead of widening them to `string`.
 */
export const home = {
  openInNewWindow: "Open in new window",
  mentionFileInChat: "Mention in chat",

  buildingApp: "Building your app",
  settingUp: "Morvint Studio is setting up your app.",
  mightTakeMoment: "This might take a moment.",
  moreIdeas: "More ideas",

  failedCreateApp: "Failed to create app: {{error}}",
  failedCreateChat: "Failed to create chat: {{error}}",
  failedFinishSetup: "The app was created, but its setup failed: {{error}}",
  startingChat: "Starting your chat",
  creatingNewChat: "Morvint Studio is creating a new chat in your app.",

  whatsNew: "What's new in version {{version}}",
  releaseNotesTitle: "Release notes of version {{version}}",

  importApp: "Import app",
  importAppDescription: "Bring in an app from a folder or from GitHub.",
  importRunsCode:
    "An app's own code runs on this computer as soon as you open it, also the scripts of its packages. Import only what you trust.",
  importExperimentalWithoutHelp: "Importing is experimental.",
  importExperimental:
    "Importing is experimental. If something goes wrong, please report it through Help.",
  localFolder: "Local folder",

  yourGithubRepos: "Your GitHub repos",
  githubUrl: "GitHub URL",
  selectFolder: "Select folder",
  selectingFolder: "Selecting folder...",
  selectedFolder: "Selected folder:",
  clearSelection: "Clear selection",
  copyToVelkrinStudioApps: "Copy to the Morvint Studio Projects folder",
  appNameExists: "An app with this name already exists. Please choose another name.",
  appName: "App name",
  appNameOptional: "App name (optional)",
  enterNewAppName: "Enter a name for the new app",
  leaveEmptyForRepo: "Leave empty to use the repository's name",
  advancedOptions: "Advanced options",
  installCommand: "Install command",
  startCommand: "Start command",
  bothCommandsRequired: "Enter both commands or neither.",
  noAiRulesFound: "No AI_RULES.md found.",
  importingApp: "Importing app...",
  import: "Import",
  noRepositoriesFound: "No repositories found",
  repositoryUrl: "Repository URL",
  repositoryUrlPlaceholder: "https://github.com/user/repo.git",
  appImportedWithRules: "App imported. Morvint Studio is now writing its AI_RULES.md.",
  appImported: "App imported",
  successfullyImported: "{{name}} imported",
  successfullyImportedWithAdjustedFolder: "{{name}} imported into the folder {{folderName}}",
  failedFetchRepos: "Failed to load your repositories",
  failedCheckAppName: "Failed to check the app name: {{error}}",
  failedImportRepo: "Failed to import the repository: {{error}}",

  createNewApp: "Create new app",
  createAppUsingTemplate: "Create an app from the {{template}}.",
  enterAppName: "Enter a name for the app",
  appNameAlreadyExists: "An app with this name already exists.",
  appFolderPreview: "The app's folder will be named {{folderName}}.",
  folderSanitizedPreview: "The folder will be named {{folderName}}.",
  renameFolderCollision: "A folder named {{folderName}} already exists.",
  renameFolderDescription: "The folder will be renamed to {{folderName}}.",
  createApp: "Create app",

  forceCloseDetected: "Morvint Studio did not close properly",
  forceCloseDescription:
    "The last session ended unexpectedly. If this keeps happening, please report it.",

  noDiagnosticData: "No diagnostic data was recorded.",
  processMetrics: "Morvint Studio",
  memory: "Memory:",
  cpu: "CPU:",
  systemMetrics: "System",

  communityCodeNotice: "Community code",
  communityCodeWarning: "This template comes from the community, not from Morvint Studio.",
  communityCodeRisk: "Its code runs on your computer and could do harm.",
  communityCodeReview: "Review the code and continue only if you trust its author.",

  deleteItemTitle: "Delete {{itemType}}?",
  deleteItemConfirmation:
    'Are you sure you want to delete "{{itemName}}"? This action cannot be undone.',

  setup: {
    buildNewApp: "Build a new app",
  },
  customTheme: {
    title: "Create Custom Theme",
    description: "Create a custom theme using manual configuration or AI-powered generation.",
  },
  editTheme: {
    title: "Edit Theme",
    description: "Modify your custom theme settings and prompt.",
  },
  prompt: {
    createTitle: "Create New Prompt",
    createDescription: "Create a new prompt template for your library.",
    editTitle: "Edit Prompt",
    editDescription: "Edit your prompt template.",
  },

  help: {
    needHelp: "Need help with Morvint Studio?",
    helpOptions: "If you need help or want to report an issue, here are some options:",

    openDocs: "Open Docs",

    reportBug: "Report a Bug",

    preparingReport: "Preparing Report...",
    uploadChatSession: "Upload Chat Session",

    preparingUpload: "Preparing Upload...",
    failedToLoadChatSession: "Failed to load chat session. Please try again or report manually.",

    conversationLogged:
      "This conversation may be logged and used to improve the product. Please do not put any sensitive information in here.",
    typeQuestion: "Type your question...",
    sending: "Sending...",
    send: "Send",
    uploadComplete: "Upload Complete",

    okToUpload: "OK to upload chat session?",
    reviewSubmission:
      "Please review the information that will be submitted. Your chat messages, system information, and a snapshot of your codebase will be included.",
    chatMessages: "Chat Messages",

    codebaseSnapshot: "Codebase Snapshot",
    systemInformation: "System Information",

    logs: "Logs",
    upload: "Upload",
  },
  screenshot: {
    takeScreenshot: "Take a screenshot?",
    takeScreenshotRecommended: "Take a screenshot (recommended)",
    betterResponses: "You'll get better and faster responses if you do this!",
    fileWithoutScreenshot: "File bug report without screenshot",
    mightNotHelp: "We'll still try to respond but might not be able to help as much.",

    capturedToClipboard: "Screenshot captured to clipboard! Please paste in GitHub issue.",
    createGithubIssue: "Create GitHub issue",
  },
  preview,
  integrations,

  browser,
  files,
  library,
  navigation,
  shared,
  tests,
  automation,
  machines,
  base,
  app,
  shell,
  lastKnownState: "Last known state: {{date}}",
} as const;
