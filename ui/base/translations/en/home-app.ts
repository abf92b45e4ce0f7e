/**
 * Holds the English texts for the main navigation, the chat page and the page shown after a crash.
 * They are nested under `home.app`, so a key reads like `app.routes.reopenTip`. That tip carries a
 * bold tag within the text, which a translation has to keep in matching pairs.
 */
export const app = {
  places: "Places",
  coworkers: "Coworkers",
  planner: "Planner",
  settings: "Settings",
  library: "Library",
  help: "Help",
  chatPage: {
    hidePreview: "Hide preview",
    showPreview: "Show preview",
    chat: "Chat",
    getNotifiedAboutChat: "Get notified about chat events.",
    enable: "Enable",
    chats: "Chats",
    browser: "Browser",
    browserActive: "Browser active",
    interactiveSession: "Interactive session",
    workspaceFiles: "Workspace files",
  },
  routes: {
    sorryShouldntHappened: "Sorry, that shouldn't have happened!",
    thereErrorLoadingApp: "There was an error loading the app...",
    errorName: "Error name:",
    errorMessage: "Error message:",

    preparingReport: "Preparing report...",
    reportBug: "Report Bug",
    reopenTip: "<b>Tip:</b> Try closing and re-opening Morvint Studio as a temporary workaround.",
  },

  manageApp: "Manage {{name}}",
  noAppSelected: "No app selected",
  manageStudio: "{{label}} Studio",
} as const;
