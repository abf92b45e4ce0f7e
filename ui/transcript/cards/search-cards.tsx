/*
 * Fits log reading and two kinds of code search to one shared result card. The functions take the
 * attributes out of the input, build the texts of the header from them and spread the rest, body
 * and state included, into ResultCard. Props written after the spread win over it. Numbers passed
 * as `count` are converted from strings first.
 */
import { ScanSearch, ScrollText, TextSearch } from "lucide-react";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { ResultCard } from "./frame/result-card.tsx";
import type { CardInput } from "./frame/card-input.ts";
import { didNotFinish } from "./frame/tool-card.tsx";
import { useSelfFolding } from "./frame/use-fold.ts";

export function ReadLogsCard({ properties: { type, level, count }, ...input }: CardInput) {
  const { t } = useTranslator("chat");
  // A missing filter and the value "all" narrow nothing and are left out. Type "server" with level
  // "all" gives "type: server", and the title ends in "(type: server)". If both drop out, the
  // empty string is filtered from the title as well.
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
      title={[
        count
          ? t("transcript.cards.readingSomeLogs", { count: Number(count) })
          : t("transcript.cards.readingLogs"),
        filters && `(${filters})`,
      ]
        .filter(Boolean)
        .join(" ")}
      labels={{ pending: t("transcript.cards.reading2"), aborted: didNotFinish }}
    />
  );
}

export function GrepCard({ properties, ...input }: CardInput) {
  const { t } = useTranslator("chat");
  const { query = "", include, exclude, count, total, truncated } = properties;
  const title = [
    `"${query}"`,
    include && t("transcript.cards.searchedIn", { include }),
    exclude && t("transcript.cards.searchedWithout", { exclude }),
    properties["case-sensitive"] === "true" && t("transcript.cards.caseSensitive"),
  ];
  // Without a count this holds NaN, but the statistics test the raw string before using it. That
  // test lets "0" through, so a search without matches still says so. The wording with a total
  // needs both truncated="true" and a total.
  const found = { count: Number(count), total: total ?? "" };
  return (
    <ResultCard
      {...input}
      icon={<TextSearch />}
      accentColor="violet"
      badge="GREP"
      appName={properties.app_name}
      title={title.filter(Boolean).join(" ")}
      statistics={
        count &&
        (truncated === "true" && total
          ? t("transcript.cards.matchesOf", found)
          : t("transcript.cards.matches", found))
      }
      labels={{ pending: t("transcript.cards.searching"), aborted: didNotFinish }}
      data-testid="velkrin-studio-grep"
    />
  );
}

export function ExploreCodeCard({ properties, ...input }: CardInput) {
  const { t } = useTranslator("chat");
  const { query, files, symbols, truncated, index_ms: indexMs, search_ms: searchMs } = properties;
  const fold = useSelfFolding(input.state === "pending");
  // Built even when no number is given, and shown once files or symbols is set. Files "3" alone is
  // worded with 3 files and 0 symbols.
  const sizes = [
    t("common:fileCount", { count: Number(files ?? 0) }),
    t("transcript.cards.symbols", { count: Number(symbols ?? 0) }),
    ...(truncated === "true" ? [t("transcript.cards.cutShort")] : []),
  ].join(", ");
  return (
    <ResultCard
      {...input}
      fold={fold}
      icon={<ScanSearch />}
      accentColor="teal"
      badge="CODE"
      appName={properties.app_name}
      title={query ? `"${query}"` : t("transcript.cards.exploreCode")}
      statistics={(files || symbols) && sizes}
      note={
        (indexMs || searchMs) &&
        t("transcript.cards.msIndexMsSearch", { indexMs: indexMs || 0, searchMs: searchMs || 0 })
      }
      labels={{
        pending: t("transcript.cards.exploring"),
        aborted: didNotFinish,
        error: t("transcript.cards.failed"),
      }}
      language="markdown"
      data-testid="velkrin-studio-explore-code"
    />
  );
}
