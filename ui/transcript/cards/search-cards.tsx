import { ScanSearch, ScrollText, TextSearch } from "lucide-react";
import { countOf } from "#bridge/shared/count-of.ts";
import { ResultCard } from "./frame/result-card.tsx";
import type { CardInput } from "./frame/card-input.ts";
import { didNotFinish } from "./frame/tool-card.tsx";
import { useSelfFolding } from "./frame/use-fold.ts";

export function ReadLogsCard({ properties: { type, level, count }, ...input }: CardInput) {
  const filters = Object.entries({ type, level })
    .filter(([, value]) => value && value !== "all")
    .map(([name, value]) => `${name}: ${value}`)
    .join(", ");
  return (
    <ResultCard
      {...input}
      icon={<ScrollText />}
      accentColor="slate"
      badge="LOGS"
      title={["Reading", count, "logs", filters && `(${filters})`].filter(Boolean).join(" ")}
      labels={{ pending: "Reading...", aborted: didNotFinish }}
    />
  );
}

export function GrepCard({ properties, ...input }: CardInput) {
  const { query = "", include, exclude, count, total, truncated } = properties;
  const title = [
    `"${query}"`,
    include && `in ${include}`,
    exclude && `excluding ${exclude}`,
    properties["case-sensitive"] === "true" && "(case-sensitive)",
  ];
  const matches = truncated === "true" && total ? `${count} of ${total}` : count;
  return (
    <ResultCard
      {...input}
      icon={<TextSearch />}
      accentColor="violet"
      badge="GREP"
      appName={properties.app_name}
      title={title.filter(Boolean).join(" ")}
      statistics={count && matches && countOf(matches, "match", "matches")}
      labels={{ pending: "Searching...", aborted: didNotFinish }}
      data-testid="velkrin-studio-grep"
    />
  );
}

export function ExploreCodeCard({ properties, ...input }: CardInput) {
  const { query, files, symbols, truncated, index_ms: indexMs, search_ms: searchMs } = properties;
  const fold = useSelfFolding(input.state === "pending");
  const sizes = `${countOf(files || 0, "file")}, ${countOf(symbols || 0, "symbol")}`;
  return (
    <ResultCard
      {...input}
      fold={fold}
      icon={<ScanSearch />}
      accentColor="teal"
      badge="CODE"
      appName={properties.app_name}
      title={query ? `"${query}"` : "Explore code"}
      statistics={(files || symbols) && (truncated === "true" ? `${sizes}, truncated` : sizes)}
      note={(indexMs || searchMs) && `${indexMs || 0}ms index, ${searchMs || 0}ms search`}
      labels={{ pending: "Exploring...", aborted: didNotFinish, error: "Failed" }}
      language="markdown"
      data-testid="velkrin-studio-explore-code"
    />
  );
}
