/*
 * Builds the functions through which the first prompt flow reaches the host, the router, the chat
 * stream, the stores and the toasts. They close over the values of the current render, so settings
 * and translations are those of the render that made them. Those that return a promise let a
 * failed call reject, which leaves the handling to whoever runs them.
 */
import { useQueryClient } from "@tanstack/react-query";
import { useNavigate, useRouter } from "@tanstack/react-router";
import { useStore } from "jotai";
import { templatesNeedingNeon } from "#bridge/shared/built-in-templates.ts";
import { generateRandomName } from "#bridge/shared/random-name.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useChatStream } from "../chat-stream/use-chat-stream.ts";
import { useSelectChat } from "#ui/base/chat-tabs/select-chat.ts";
import { useApps } from "#ui/base/data/use-apps.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { homeSelectedAppAtom } from "#ui/base/state/composer.ts";
import { getTelemetry } from "#ui/base/telemetry/telemetry.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { clearHomeDraft, restoreWhenRefused } from "../drafts.ts";
import { explicitMode, type FirstPromptPorts } from "./effect-runner.ts";
import { createNeonProjectForTemplate } from "./neon-template.ts";
import { useOpenPreviewIfNodeSetupRequired } from "./use-open-preview-if-node-setup-required.ts";

/**
 * Used outside test mode, and also as long as the settings have not loaded. In test mode the delay
 * is 0.
 */
const SETTLE_DELAY_MS = 2000;

const failureTexts = {
  createApp: "failedCreateApp",
  createChat: "failedCreateChat",
  postCreate: "failedFinishSetup",
} as const;

/** Connects the flow to the services of the window. */
export function useFirstPromptPorts(setDialogOpen: (open: boolean) => void): FirstPromptPorts {
  const { t } = useTranslator("home");
  const store = useStore();
  const queryClient = useQueryClient();
  const navigate = useNavigate();
  const router = useRouter();
  const { settings } = useSettings();
  const { refreshApps } = useApps();
  const { selectChatFrom } = useSelectChat();
  const { streamMessage } = useChatStream({ hasChatId: false });
  const openPreviewIfNodeSetupRequired = useOpenPreviewIfNodeSetupRequired();

  return {
    async createApp(firstPromptCreationOperationId, initialChatMode) {
      const { app, chatId } = await ipcClient.app.createApp({
        name: generateRandomName(),
        initialChatMode,
        firstPromptCreationOperationId,
      });
      // The name is taken from the answer, not from the random one that was sent.
      return { appId: app.id, appName: app.name, chatId };
    },
    createChat: (appId, firstPromptCreationOperationId, initialChatMode) =>
      ipcClient.chat.createChat({ appId, initialChatMode, firstPromptCreationOperationId }),
    commitCreation: (operationId) => ipcClient.firstPrompt.commitCreation({ operationId }),
    cancelCreation: (operationId) => ipcClient.firstPrompt.cancelCreation({ operationId }),
    async runNeonTemplateHook(appId, appName) {
      // Resolves without doing anything while there are no settings or when the chosen template is
      // not in the list, so the flow simply goes on.
      if (settings && templatesNeedingNeon.includes(settings.selectedTemplateId))
        await createNeonProjectForTemplate({ appId, appName });
    },
    async applyTheme(appId) {
      const themeId = settings?.selectedThemeId;
      if (themeId) await ipcClient.template.setAppTheme({ appId, themeId });
    },
    openPreviewIfSetupRequired: openPreviewIfNodeSetupRequired,
    submitPrompt({ chatId, payload }) {
      streamMessage({
        chatId,
        prompt: payload.prompt,
        attachments: payload.attachments,
        requestedChatMode: explicitMode(payload),
        // The home composer has been emptied, so a refused prompt goes into the composer of its chat.
        ...restoreWhenRefused(store, chatId, { ...payload, text: payload.prompt }),
      });
      getTelemetry().capture("home:chat-submit");
      getTelemetry().capture("chat:home_submit");
    },
    async refreshQueries(appId) {
      // Else the home screen would show again until the chat's page has loaded.
      await router.preloadRoute({ to: "/chat" });
      // The steps run one after the other, and a failure skips the rest. If the apps cannot be
      // refreshed, for example, neither the app's details nor the chats are invalidated.
      await refreshApps();
      await queryClient.invalidateQueries({ queryKey: queryKeys.apps.detail({ appId }) });
      await queryClient.invalidateQueries({ queryKey: queryKeys.chats.all });
    },
    navigateHome() {
      setDialogOpen(false);
      // Replaces the current history entry, so that going back does not lead to the page that was
      // left for home. The navigation is not awaited.
      void navigate({ to: "/", search: {}, replace: true });
    },
    showSetupDialog() {
      getTelemetry().capture("home:ai-setup-dialog-open");
      setDialogOpen(true);
    },
    clearEditingBuffer(sent) {
      clearHomeDraft(store, sent);
      // Otherwise the app would stay selected on the home screen for the next prompt.
      store.set(homeSelectedAppAtom, null);
    },
    selectChat(appId, chatId) {
      selectChatFrom("/", { appId, chatId });
    },
    // The function called here is the imported toast, not this property, so it does not call
    // itself.
    showError: (error, failure) => showError(t(failureTexts[failure], { error })),
    settleDelayMs: settings?.isTestMode ? 0 : SETTLE_DELAY_MS,
  };
}
