import { Globe, Network, SearchCode, Wrench } from "lucide-react";
import type { ReactNode } from "react";
import type { Hue } from "#ui/kit/hue.ts";
import { MarkdownText } from "#ui/shared/markdown-text.tsx";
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

interface QueryCardProps extends Omit<CardInput, "properties"> {
  icon?: ReactNode;
  accentColor?: Hue;
  badge: string;
  /** The app or the server that was asked. */
  source?: string;
  query?: string;
  queryLabel?: string;
  resultsLabel?: string;
  pendingLabel?: string;
}

/** Shows its query while it is closed, and the query with its results when it is open. */
function QueryCard({
  icon = <Wrench />,
  accentColor = "indigo",
  badge,
  source,
  query,
  queryLabel = "Query:",
  resultsLabel = "Results:",
  pendingLabel = "Searching...",
  content,
  state,
}: QueryCardProps) {
  const fold = useFold();
  return (
    <ToolCard accentColor={accentColor} state={state} fold={fold}>
      <ToolCardHeader icon={icon} end={<ToolCardStatus pending={pendingLabel} />}>
        <ToolCardBadge>{badge}</ToolCardBadge>
        <ToolCardBadge color="sky">{source}</ToolCardBadge>
        <ToolCardTeaser>{query}</ToolCardTeaser>
      </ToolCardHeader>
      <ToolCardBody>
        <ToolCardSection label={queryLabel}>
          {query && <ToolCardNote className="italic">{query}</ToolCardNote>}
        </ToolCardSection>
        <ToolCardSection label={resultsLabel}>
          {content.trim() && <ToolCardOutput>{content}</ToolCardOutput>}
        </ToolCardSection>
      </ToolCardBody>
    </ToolCard>
  );
}

export function CodeSearchCard({ properties, ...input }: CardInput) {
  const query = properties.query || input.content;
  return (
    <QueryCard
      {...input}
      icon={<SearchCode />}
      badge="Code Search"
      source={properties.app_name}
      query={query}
    />
  );
}

export function McpToolSearchCard({ properties: { query, server }, ...input }: CardInput) {
  const resultsLabel = input.content.startsWith("No MCP") ? "Results:" : "Matching tools:";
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

export function McpToolSchemaCard({ properties: { tools }, ...input }: CardInput) {
  return (
    <QueryCard
      {...input}
      badge="MCP Tool Schema"
      query={tools}
      queryLabel="Tools:"
      resultsLabel="Signatures:"
      pendingLabel="Loading schema..."
    />
  );
}

export function WebSearchCard({ properties, ...input }: CardInput) {
  const query = properties.query || input.content;
  return (
    <QueryCard {...input} icon={<Globe />} accentColor="blue" badge="Web Search" query={query} />
  );
}

export function WebSearchResultCard({ content, state }: CardInput) {
  const fold = useSelfFolding(state === "pending");
  return (
    <ToolCard state={state} fold={fold}>
      <ToolCardHeader icon={<Globe />} end={<ToolCardStatus pending="Loading..." />}>
        <ToolCardBadge>Web Search Result</ToolCardBadge>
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

export function WebCrawlCard({ content }: CardInput) {
  return (
    <ToolCard>
      <ToolCardHeader icon={<Network />}>
        <ToolCardBadge>Web Crawl</ToolCardBadge>
      </ToolCardHeader>
      <ToolCardLines>
        <ToolCardNote className="italic">{content}</ToolCardNote>
      </ToolCardLines>
    </ToolCard>
  );
}

export function WebFetchCard({ content, state }: CardInput) {
  return (
    <ToolCard state={state}>
      <ToolCardHeader
        icon={<Globe />}
        end={<ToolCardStatus pending="Fetching..." finished="Done" aborted="Aborted" />}
      >
        <ToolCardBadge>Web Fetch</ToolCardBadge>
      </ToolCardHeader>
      <ToolCardLines>
        <ToolCardNote className="italic">{content}</ToolCardNote>
      </ToolCardLines>
    </ToolCard>
  );
}
