/*
 * Turns the follow-up actions of an answer into buttons. The id of an action is looked up in a
 * table built on each render, which gives the label, the tooltip and the handler for the selected
 * chat or app. Handlers send a prompt to the chat, restart or refresh the app, or move on to a new
 * chat with a summary. An id that the table lacks becomes a disabled button.
 */
import { useAtomValue } from "jotai";
import { useEffect } from "react";
import { Button } from "#ui/kit/button.tsx";
import { onFirstClick } from "#ui/kit/first-click.ts";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { useChatStream } from "../chat-stream/use-chat-stream.ts";
import { selectedAppIdAtom, selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { getTelemetry } from "#ui/base/telemetry/telemetry.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { catchAppRunFailure, useRunApp } from "../app-run/use-run-app.ts";
import { useSummarizeToNewChat } from "./use-summarize-to-new-chat.ts";

/** A follow-up that an answer or its proposal offers. */
export interface ChatAction {
  /**
   * Selects the entry in the table of useChatAction and serves as the React key within a proposal.
   */
  id: string;
  /** The file of "refactor-file". */
  path?: string;
}

// Not translated: the model reads them.
const prompts = {
  writeCodeProperly:
    "Write the code in the previous message in the correct format using `<velkrin-studio-write>` tags!",
  addTypeScript:
    "Add TypeScript to this project: install `typescript` as a dev dependency and create a lenient tsconfig (`allowJs: true`, `strict: false`) so existing JavaScript keeps working.",
};

function useChatAction({ id, path = "" }: ChatAction) {
  const { t } = useTranslator("chat");
  const chatId = useAtomValue(selectedChatIdAtom);
  const appId = useAtomValue(selectedAppIdAtom);
  const { streamMessage } = useChatStream();
  const { restartApp, refreshAppIframe } = useRunApp();
  const { handleSummarize } = useSummarizeToNewChat();

  // Returns the click handler rather than sending at once, so the table can be built during render
  // without side effects.
  const send = (prompt: string) => () => {
    if (chatId === null) console.error("No chat id found");
    else streamMessage({ chatId, prompt });
  };
  const restart = (action: "restart" | "rebuild") => () => {
    // The same selected app that restartApp falls back to, as useRunApp is called without an id
    // here.
    if (appId === null) return;
    getTelemetry().capture(`action:${action}`);
    // Both go out as a RESTART operation, and a rebuild differs in removing node_modules first.
    // The promise rejects when the run fails, so it needs this catch.
    catchAppRunFailure(action, restartApp({ removeNodeModules: action === "rebuild" }));
  };
  const refresh = () => {
    getTelemetry().capture("action:refresh");
    refreshAppIframe();
  };

  // The refactor label keeps the last two parts of the path to stay short:
  // "src/pages/home/Index.tsx" shows as "home/Index.tsx". The tooltip and the prompt carry the
  // full path.
  const actions: Record<string, { label: string; tip?: string; run: () => void }> = {
    "summarize-in-new-chat": {
      label: t("summarizeToNewChat"),
      tip: t("summarizeNewChatTip"),
      // The promise can be dropped, as handleSummarize shows its own errors.
      run: () => void handleSummarize(),
    },
    "refactor-file": {
      label: t("refactorFile", { path: path.split("/").slice(-2).join("/") }),
      tip: `${t("refactorDescription")}\n${path}`,
      run: send(t("refactorFile", { path })),
    },
    "write-code-properly": {
      label: t("writeCodeProperly"),
      tip: t("writeCodeProperlyDescription"),
      run: send(prompts.writeCodeProperly),
    },
    rebuild: { label: t("rebuildApp"), tip: t("rebuildAppDescription"), run: restart("rebuild") },
    restart: { label: t("restartApp"), tip: t("restartAppDescription"), run: restart("restart") },
    refresh: { label: t("refreshApp"), tip: t("refreshAppDescription"), run: refresh },
    // Not translated: the model reads it.
    "keep-going": { label: t("keepGoing"), run: send("Keep going") },
    "add-typescript": { label: t("addTypeScript"), run: send(prompts.addTypeScript) },
  };
  // A plain lookup would also find inherited members, so an id such as "toString" would yield a
  // function instead of undefined.
  return Object.hasOwn(actions, id) ? actions[id] : undefined;
}

/** Is disabled while the chat streams. */
export function ChatActionButton({ id, path }: ChatAction) {
  const { isStreaming } = useChatStream();
  // Stands before the early return because hooks must run in the same order on each render.
  const action = useChatAction({ id, path });
  if (!action) return <UnsupportedButton id={id} />;
  return (
    <Tooltip
      side="top"
      text={<span className="whitespace-pre-line">{action.tip ?? action.label}</span>}
    >
      <Button
        size="sm"
        disabled={isStreaming}
        className="max-w-tab"
        onClick={onFirstClick(action.run)}
      >
        <span className="truncate">{action.label}</span>
      </Button>
    </Tooltip>
  );
}

function UnsupportedButton({ id }: { id: string }) {
  const { t } = useTranslator("home");
  // Inside an effect the message is logged when the id changes, not on each render while an answer
  // streams in.
  useEffect(() => console.error(`Unsupported action: ${id}`), [id]);
  return (
    <Button size="sm" disabled className="max-w-tab">
      <span className="truncate">{t("shared.chatActions.unsupported", { id })}</span>
    </Button>
  );
}

export function ActionProposalButtons({
  proposal,
}: {
  proposal: { actions: readonly ChatAction[] };
}) {
  return (
    <div className="flex gap-2 overflow-x-auto border-b p-2">
      {proposal.actions.map((action) => (
        <ChatActionButton key={action.id} {...action} />
      ))}
    </div>
  );
}
