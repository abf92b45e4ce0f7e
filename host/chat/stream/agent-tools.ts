import type { ToolSet } from "ai";
import type { AgentTodo } from "#bridge/contracts/agent.ts";
import type { UserInputQuestion } from "#bridge/contracts/user-input.ts";
import type {
  ChatMode,
  ResolvedModelSelection,
  UserSettings,
} from "#bridge/shared/settings-record.ts";
import type { InFolder } from "#host/apps/work-in-folder.ts";
import type { WindowEndpoint } from "#host/desktop/types.ts";
import type { ModelClient } from "#host/models/clients/model-client.ts";
import type { KnownFiles } from "../known-files/known-files.ts";
import type { ToolConsentRequest } from "../user-input/index.ts";
import type { TokenCounts } from "./token-usage.ts";

/** What a turn needs of the agent, which is above the chat; `host/main` supplies it. */
export interface AgentTools {
  /** Called once for each turn in a tool mode. */
  buildTurnTools(turn: TurnToolContext): Promise<ToolSet> | ToolSet;
}

export interface ToolImage {
  caption: string;
  data: Uint8Array;
  mediaType: string;
}

export interface CallFailure {
  /** Set for a command that ran. */
  exitCode?: number | undefined;
  /** The user or one of his rules did not let the call run, or he gave it no answer. */
  wasSkipped?: true;
}

/** The running turn, as its tools see it. */
export interface TurnToolContext {
  appId: number;
  /** Runs work in the folder of the app or chat project, wherever it is by then. */
  inFolder: InFolder;
  chatId: number;
  /** Names the turn, and the record of what it changes. */
  requestId: string;
  knownFiles: KnownFiles;
  chatMode: Exclude<ChatMode, "build">;
  /** A folder of documents, without code, git or a preview. */
  isChatProject: boolean;
  /** The user lets this turn see and change planner cards, scheduled tasks and bots. */
  usesPlanner: boolean;
  /** As the user wrote it. */
  prompt: string;
  /** The names under which tools find the turn's attachments, as "attachments:<name>". */
  attachmentNames: string[];
  /** As read when the turn began, with the turn's model and mode as the selected ones. */
  settings: UserSettings;
  selectedModel: ResolvedModelSelection;
  modelClient: ModelClient;
  /** The window that shows the turn; absent when none is open. It may close during the turn. */
  sender: WindowEndpoint | undefined;
  abortSignal: AbortSignal;
  /** The app waits for its blueprint. The prompt asks for one if `write_app_blueprint` is built. */
  needsAppBlueprint: boolean;
  planAcceptInNewChat: boolean;
  /** Whether somebody else may have asked the model for what it does, as in a web page or an attachment. */
  hasReadOthers(): boolean;

  /** A turn that stops with unfinished items in its latest list is continued. */
  onTodosUpdate(todos: AgentTodo[]): void;
  /** Files of the app changed, so the preview is reloaded after the turn. */
  onFilesChanged(): void;
  /** Nothing holds the call back any more, neither a question nor another call. */
  onToolCallBegun(toolCallId: string): void;
  /** The result of this call says in words why it is no success, and its card must not show one. */
  onToolCallFailed(toolCallId: string, reason: CallFailure): void;
  /** A tool has called a model of its own; the tokens are added to those of the turn. */
  onTokensUsed(tokens: TokenCounts): void;
  /** This request and the next wait for the user, and end with the turn's abort signal when they are given none. */
  requestToolConsent(request: ToolConsentRequest): Promise<boolean | null>;
  requestQuestionnaire(
    questions: UserInputQuestion[],
    call: Pick<ToolConsentRequest, "abortSignal" | "toolCallId">,
  ): Promise<Record<string, string> | null>;
  /** Adds a complete response tag to the answer, where it becomes a card. */
  writeTag(tag: string): void;
  /** The model sees it after the results of the current step. It is not stored. */
  showImage(image: ToolImage): void;
  /** The model is not called again after the current step. The turn ends as completed. */
  endTurn(): void;
}
