import type { AgentTodo } from "#bridge/contracts/agent.ts";
import type { ChatMessage } from "#bridge/contracts/chat.ts";
import type { ChatStreamRequest } from "#bridge/shared/chat-turns/request.ts";
import type {
  ChatMode,
  ResolvedModelSelection,
  UserSettings,
} from "#bridge/shared/settings-record.ts";
import type { InFolder } from "#host/apps/work-in-folder.ts";
import type { AppRecord, FileNews } from "#host/core/database/index.ts";
import type { WindowEndpoint } from "#host/desktop/types.ts";
import type { TurnInput } from "./input/turn-input.ts";
import type { ToolImage } from "./agent-tools.ts";
import type { ReadTexts } from "./read-texts.ts";
import type { StreamedAnswer } from "./streamed-answer.ts";
import type { TokenUsage } from "./token-usage.ts";
import type { TurnEvents } from "./turn-events.ts";

/** An accepted turn: its user message and its still empty assistant message are stored. */
export interface Turn {
  request: ChatStreamRequest;
  input: TurnInput;
  chatId: number;
  app: AppRecord;
  /** Runs work in the folder of the app, which may be renamed during the turn. */
  inFolder: InFolder;
  mode: ChatMode;
  model: ResolvedModelSelection;
  /** With the turn's model and mode as the selected ones. */
  settings: UserSettings;
  /** Names the turn towards the model gateway. */
  requestId: string;
  userMessageId: number;
  /** The answer in whose place that of the turn comes. What it has changed is still there. */
  replaced?: ChatMessage | undefined;
  assistantMessageId: number;
  sender: WindowEndpoint | undefined;
  signal: AbortSignal;
  events: TurnEvents;
  answer: StreamedAnswer;
  /** For its last text. Also stores what the answer's model has learned of files. */
  storeAnswer(text: string): void;
  usage: TokenUsage;
  readTexts: ReadTexts;
  /** For the user, at the end. */
  warnings: readonly string[];
  /** What the turn's tools have reported so far. */
  toolReports: {
    todos: AgentTodo[];
    images: ToolImage[];
    changedFiles: boolean;
    knownFiles?: FileNews;
    endedTurn: boolean;
  };
}
