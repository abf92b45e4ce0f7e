/*
 * Shows searches, lookups and web requests as cards. Four of them only choose icon, badge and
 * labels and leave the rest to a shared card with a fold, which shows query, results and state.
 * The web search result, the crawl and the fetch have no separate query to show and build their
 * cards themselves. Everything shown comes from the card's input; nothing is requested here.
 */
import { Globe, Network, SearchCode, Wrench } from "lucide-react";
import type { ReactNode } from "react";
import type { Hue } from "#ui/kit/hue.ts";
import { MarkdownText } from "#ui/shared/markdown-text.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { CardInput } from "./frame/card-input.ts";
import {
  ToolCardLines,
  ToolCardNote,
  ToolCardOutput,
  ToolCardSection,
} from "./frame/card-texts.tsx";
import {
  ToolCard,
  ToolCardBadge,
  ToolCardBody,
  ToolCardHeader,
  ToolCardStatus,
  ToolCardTeaser,
} from "./frame/tool-card.tsx";
import { useFold, useSelfFolding } from "./frame/use-fold.ts";

/**
 * The properties are left out on purpose: each calling card picks its query and source from them
 * and passes the remaining input on.
 */
interface QueryCardProps extends Omit<CardInput, "properties"> {
  /**
   * Without an icon the wrench is used, and without a color indigo; the MCP cards rely on both.
   */
  icon?: ReactNode;
  accentColor?: Hue;
  badge: string;
  /** The app or the server that was asked. */
  source?: string;
  /**
   * Optional: a missing or empty query leaves its section without a note.
   */
  query?: string;
  queryLabel?: string;
  resultsLabel?: string;
  /**
   * Shown while the query is running; when left out, the general text for searching is used.
   */
  pendingLabel?: string;
}

/** Shows its query while it is closed, and the query with its results when it is open. */
function QueryCard({
  icon = <Wrench />,
  accentColor = "indigo",
  badge,
  source,
  query,
  queryLabel,
  resultsLabel,
  pendingLabel,
  content,
  state,
}: QueryCardProps) {
  // Content of nothing but white space counts as no result and gets no output block, though the
  // untrimmed text is what is shown otherwise.
  const { t } = useTranslator("chat");
  const fold = useFold();
  return (
    <ToolCard accentColor={accentColor} state={state} fold={fold}>
      <ToolCardHeader
        icon={icon}
        end={<ToolCardStatus pending={pendingLabel ?? t("transcript.cards.searching")} />}
      >
        <ToolCardBadge>{badge}</ToolCardBadge>
        <ToolCardBadge color="sky">{source}</ToolCardBadge>
        <ToolCardTeaser>{query}</ToolCardTeaser>
      </ToolCardHeader>
      <ToolCardBody>
        <ToolCardSection label={queryLabel ?? t("transcript.cards.queryLabel")}>
          {query && <ToolCardNote className="italic">{query}</ToolCardNote>}
        </ToolCardSection>
        <ToolCardSection label={resultsLabel ?? t("transcript.cards.results")}>
          {content.trim() && <ToolCardOutput>{content}</ToolCardOutput>}
        </ToolCardSection>
      </ToolCardBody>
    </ToolCard>
  );
}

/**
 * Names the searched app as the source, so its badge stands beside the one for the kind of search.
 */
export function CodeSearchCard({ properties, ...input }: CardInput) {
  const { t } = useTranslator("chat");
  // A missing or empty query falls back to the content, so the closed card still has something to
  // show in its header.
  const query = properties.query || input.content;
  return (
    <QueryCard
      {...input}
      icon={<SearchCode />}
      badge={t("transcript.cards.codeSearch")}
      source={properties.app_name}
      query={query}
    />
  );
}

export function McpToolSearchCard({ properties: { query, server }, ...input }: CardInput) {
  const { t } = useTranslator("chat");
  // Told by the wording of the result: content that begins with "No MCP" is labelled as plain
  // results, since no tools follow. The comparison is exact in case and spacing, so a change of
  // that text has to be made here too. Empty content, as before a result is there, takes the label
  // for matching tools.
  const resultsLabel = input.content.startsWith("No MCP")
    ? t("transcript.cards.results")
    : t("transcript.cards.matchingTools");
  return (
    <QueryCard
      {...input}
      badge="MCP Tools"
      source={server}
      query={query}
      resultsLabel={resultsLabel}
    />
  );
}

/**
 * The names of the tools take the place of the query, so they also show in the header while the
 * card is closed. All three labels are replaced to suit a lookup instead of a search.
 */
export function McpToolSchemaCard({ properties: { tools }, ...input }: CardInput) {
  const { t } = useTranslator("chat");
  return (
    <QueryCard
      {...input}
      badge="MCP Tool Schema"
      query={tools}
      queryLabel={t("transcript.cards.tools")}
      resultsLabel={t("transcript.cards.signatures")}
      pendingLabel={t("transcript.cards.loadingSchema")}
    />
  );
}

export function WebSearchCard({ properties, ...input }: CardInput) {
  const { t } = useTranslator("chat");
  // Same fallback as for the code search, but no source is passed on.
  const query = properties.query || input.content;
  return (
    <QueryCard
      {...input}
      icon={<Globe />}
      accentColor="blue"
      badge={t("transcript.cards.webSearch")}
      query={query}
    />
  );
}

export function WebSearchResultCard({ content, state }: CardInput) {
  const { t } = useTranslator("chat");
  // The fold follows the pending state instead of starting from a fixed value, and the same
  // condition tells the Markdown below that its text is still growing.
  const fold = useSelfFolding(state === "pending");
  return (
    <ToolCard state={state} fold={fold}>
      <ToolCardHeader icon={<Globe />} end={<ToolCardStatus pending={t("common:loading")} />}>
        <ToolCardBadge>{t("transcript.cards.webSearchResult")}</ToolCardBadge>
      </ToolCardHeader>
      <ToolCardBody>
        <MarkdownText
          text={content}
          streaming={state === "pending"}
          className="px-1 text-ui text-2"
        />
      </ToolCardBody>
    </ToolCard>
  );
}

/**
 * Takes no state and has no fold: the content is shown in full from the start.
 */
export function WebCrawlCard({ content }: CardInput) {
  const { t } = useTranslator("chat");
  return (
    <ToolCard>
      <ToolCardHeader icon={<Network />}>
        <ToolCardBadge>{t("transcript.cards.webCrawl")}</ToolCardBadge>
      </ToolCardHeader>
      <ToolCardLines>
        <ToolCardNote className="italic">{content}</ToolCardNote>
      </ToolCardLines>
    </ToolCard>
  );
}

/**
 * Names a text for each of the three outcomes, and like the crawl card it shows its content
 * without a fold.
 */
export function WebFetchCard({ content, state }: CardInput) {
  const { t } = useTranslator("chat");
  return (
    <ToolCard state={state}>
      <ToolCardHeader
        icon={<Globe />}
        end={
          <ToolCardStatus
            pending={t("transcript.cards.fetching")}
            finished={t("transcript.cards.done")}
            aborted={t("transcript.cards.aborted")}
          />
        }
      >
        <ToolCardBadge>{t("transcript.cards.webFetch")}</ToolCardBadge>
      </ToolCardHeader>
      <ToolCardLines>
        <ToolCardNote className="italic">{content}</ToolCardNote>
      </ToolCardLines>
    </ToolCard>
  );
}
