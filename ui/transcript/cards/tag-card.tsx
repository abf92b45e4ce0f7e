/*
 * Picks the component that draws a response tag and hands it the attributes, body and state. The
 * table is keyed by the full set of tag names, so a new name without an entry fails the type
 * check. TagBlockView looks up the component, works out the state from streaming, closing and, for
 * a few tags, an attribute, and shortens the attributes on the way. Tool calls take a second step,
 * in which the name of the tool decides between two cards.
 */
import { type ComponentType, memo, use } from "react";
import type { ResponseTagName } from "#bridge/shared/response-tags/vocabulary.ts";
import { ChatActionButton } from "#ui/shared/chat-actions/chat-action-button.tsx";
import type { CustomTagBlock, TagAttributes } from "#bridge/shared/response-tags/parser.ts";
import { AppBlueprintCard } from "./blueprint/blueprint-card.tsx";
import { CardViewsContext } from "./card-views.ts";
import { ExploreChatHistoryCard, ReadChatCard, SearchChatsCard } from "./chat-history-cards.tsx";
import {
  DatabaseSchemaCard,
  ExecuteSqlCard,
  ProjectInfoCard,
  TableSchemaCard,
} from "./database-cards.tsx";
import { AddDependencyCard } from "./dependency-card.tsx";
import { SearchReplaceCard, TurboEditCard } from "./edit-cards.tsx";
import { CopyFileCard, DeleteFileCard, RenameFileCard, WriteFileCard } from "./file-cards.tsx";
import { type CardInput, resolveCardState } from "./frame/card-input.ts";
import { GitCard } from "./git-card.tsx";
import { AddIntegrationCard } from "./integration-card.tsx";
import { ImageGenerationCard, VideoGenerationCard } from "./media-cards.tsx";
import { OfficeFileCard } from "./office-card.tsx";
import { OutputMessageCard } from "./output-card.tsx";
import { ExitPlanCard, WritePlanCard } from "./plan-cards.tsx";
import { CompactionCard, EnableNitroCard, StatusCard, StepLimitCard } from "./progress-cards.tsx";
import {
  CodeSearchCard,
  McpToolSchemaCard,
  McpToolSearchCard,
  WebCrawlCard,
  WebFetchCard,
  WebSearchCard,
  WebSearchResultCard,
} from "./query-cards.tsx";
import { QuestionnaireResponsesCard } from "./questionnaire-card.tsx";
import {
  CodebaseContextCard,
  CodeSearchResultCard,
  ListFilesCard,
  ReadFileCard,
  ReadGuideCard,
} from "./reading-cards.tsx";
import { ProblemReportCard, SecurityFindingCard } from "./report-cards.tsx";
import { ScriptCard } from "./script-card.tsx";
import { ExploreCodeCard, GrepCard, ReadLogsCard } from "./search-cards.tsx";
import { SubagentCard } from "./subagent-card.tsx";
import { ThinkingCard } from "./thinking-card.tsx";
import { McpToolCallCard, McpToolResultCard, type ToolCallInput } from "./tool-call-cards.tsx";

/** Null stands for a tag that is not shown. */
const cards: Record<ResponseTagName, ComponentType<CardInput> | null> = {
  think: ThinkingCard,
  "velkrin-studio-write": WriteFileCard,
  "velkrin-studio-generate-test": WriteFileCard,
  "velkrin-studio-edit": TurboEditCard,
  "velkrin-studio-search-replace": SearchReplaceCard,
  "velkrin-studio-rename": RenameFileCard,
  "velkrin-studio-copy": CopyFileCard,
  "velkrin-studio-delete": DeleteFileCard,
  "velkrin-studio-add-dependency": AddDependencyCard,

  "velkrin-studio-execute-sql": ExecuteSqlCard,
  "velkrin-studio-add-integration": AddIntegrationCard,
  "velkrin-studio-enable-nitro": EnableNitroCard,
  "velkrin-studio-database-schema": DatabaseSchemaCard,
  "velkrin-studio-db-table-schema": TableSchemaCard,
  "velkrin-studio-supabase-table-schema": (input) => (
    <TableSchemaCard {...input} provider="Supabase" />
  ),
  "velkrin-studio-neon-table-schema": (input) => <TableSchemaCard {...input} provider="Neon" />,
  "velkrin-studio-supabase-project-info": (input) => (
    <ProjectInfoCard {...input} provider="Supabase" />
  ),
  "velkrin-studio-neon-project-info": (input) => <ProjectInfoCard {...input} provider="Neon" />,

  "velkrin-studio-read": ReadFileCard,
  "velkrin-studio-read-logs": ReadLogsCard,
  "velkrin-studio-read-guide": ReadGuideCard,
  "velkrin-studio-list-files": ListFilesCard,
  "velkrin-studio-grep": GrepCard,
  "velkrin-studio-explore-code": ExploreCodeCard,
  "velkrin-studio-code-search": CodeSearchCard,
  "velkrin-studio-code-search-result": CodeSearchResultCard,
  "velkrin-studio-codebase-context": CodebaseContextCard,
  "velkrin-studio-git": GitCard,
  "velkrin-studio-office-file": OfficeFileCard,
  "velkrin-studio-search-chats": SearchChatsCard,
  "velkrin-studio-read-chat": ReadChatCard,
  "velkrin-studio-explore-chat-history": ExploreChatHistoryCard,

  "velkrin-studio-web-search": WebSearchCard,
  "velkrin-studio-web-search-result": WebSearchResultCard,
  "velkrin-studio-web-crawl": WebCrawlCard,
  "velkrin-studio-web-fetch": WebFetchCard,
  "velkrin-studio-image-generation": ImageGenerationCard,
  "velkrin-studio-video-generation": VideoGenerationCard,
  "velkrin-studio-image-search": null,

  "velkrin-studio-mcp-tool-call": ToolCallCard,
  "velkrin-studio-mcp-tool-result": McpToolResultCard,
  "velkrin-studio-mcp-tool-search": McpToolSearchCard,
  "velkrin-studio-mcp-tool-schema": McpToolSchemaCard,
  "velkrin-studio-script": ScriptCard,

  "velkrin-studio-output": OutputMessageCard,
  "velkrin-studio-problem-report": ProblemReportCard,
  "velkrin-studio-security-finding": SecurityFindingCard,
  "velkrin-studio-status": StatusCard,
  "velkrin-studio-compaction": CompactionCard,
  "velkrin-studio-step-limit": StepLimitCard,
  "velkrin-studio-command": CommandButton,
  "velkrin-studio-chat-summary": null,

  "velkrin-studio-write-plan": WritePlanCard,
  "velkrin-studio-exit-plan": ExitPlanCard,
  "velkrin-studio-questionnaire": QuestionnaireResponsesCard,
  "velkrin-studio-app-blueprint": AppBlueprintCard,
  "velkrin-studio-test-assertions": TestAssertions,
};

/** Tags whose attribute `state` holds over whether they are closed. */
const tagsWithOwnState: ReadonlySet<ResponseTagName> = new Set([
  "velkrin-studio-status",
  "velkrin-studio-search-chats",
  "velkrin-studio-read-chat",
] as const);

/** The card of one tag. */
export const TagBlockView = memo(function TagBlockView({
  block,
  isStreaming,
}: {
  /**
   * memo compares this by reference, so a block that has grown must arrive as a new object; one
   * changed in place would not be drawn again.
   */
  block: CustomTagBlock;
  isStreaming: boolean;
}) {
  const { tag, attributes, content, complete } = block;
  const Card = cards[tag];
  // For other tags an attribute called state is not used here, so it cannot override what the
  // closing of the tag says.
  const explicitState = tagsWithOwnState.has(tag) ? attributes.state : undefined;
  // isStreaming goes along because an open tag alone does not tell whether more text is still to
  // come.
  const state = resolveCardState({ isStreaming, inProgress: !complete, explicitState });
  // For a hidden tag the expression returns the null from the table, which React renders as
  // nothing. The content goes through at full length; the cut applies to the attributes.
  return Card && <Card properties={shortened(attributes)} content={content} state={state} />;
});

/**
 * The table above uses this function before its definition, which works because function
 * declarations are hoisted; a const here would fail when the module loads. Reached through the
 * table it gets no outcome, since TagBlockView passes properties, content and state alone. A
 * caller that has the outcome can render this component directly.
 */
export function ToolCallCard(input: ToolCallInput) {
  // Cuts here as well, because the component is exported and may get attributes that did not pass
  // through TagBlockView. Cutting twice changes nothing, as the second pass finds the values short
  // enough.
  const properties = shortened(input.properties);
  // The name has to match exactly. Other tools, and a call without a name, get the general card.
  const Card = properties.tool === "spawn_subagent" ? SubagentCard : McpToolCallCard;
  return <Card {...input} properties={properties} />;
}

/**
 * Counted in UTF-16 units: a value of 25,000 keeps its first 20,000, with no mark that it was cut.
 * The limit must not be put on content in the same way, because SubagentCard parses that as JSON
 * and a cut would break it.
 */
const longestAttribute = 20_000;

/** Cards show attributes whole, and a text of megabytes would stall the page. */
function shortened(attributes: TagAttributes): TagAttributes {
  // Builds a new object and leaves the given one as it was. An undefined value stays undefined, so
  // the cards can still tell a missing attribute from an empty one.
  return Object.fromEntries(
    Object.entries(attributes).map(([name, value]) => [name, value?.slice(0, longestAttribute)]),
  );
}

/**
 * The attribute type serves as the id of the action behind the button. Without it there is nothing
 * to run, and null avoids an empty box in the transcript.
 */
function CommandButton({ properties: { type } }: CardInput) {
  return type ? (
    <div className="flex">
      <ChatActionButton id={type} />
    </div>
  ) : null;
}

function TestAssertions(input: CardInput) {
  // The component comes from the context, so this module does not import it. Where the context
  // holds none, the tag shows nothing.
  const { TestAssertionsCard } = use(CardViewsContext);
  return TestAssertionsCard ? <TestAssertionsCard {...input} /> : null;
}
