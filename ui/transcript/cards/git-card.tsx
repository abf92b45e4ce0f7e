/*
 * Draws the card of a git operation from the attributes and content of its tag. The wording comes
 * from git-texts, which also tries to parse the body of a status result. That parse decides
 * between a grouped list of paths and a highlighted code block, and whether the card can be opened
 * at all.
 */
import {
  FileClock,
  FileDiff,
  GitBranch,
  GitCommitHorizontal,
  History,
  RotateCcw,
} from "lucide-react";
import { useMemo } from "react";
import { cn } from "#ui/kit/cn.ts";
import { CodeBlock } from "#ui/kit/code-block.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import {
  gitDetailHighlightLanguage,
  type GitStatusDetails,
  gitStatusGroups,
  gitSummary,
  gitTitles,
  parseGitStatusDetails,
} from "./git-texts.ts";
import type { CardInput } from "./frame/card-input.ts";
import {
  ToolCardNote,
  ToolCardPathLine,
  ToolCardSection,
  ToolCardTitle,
} from "./frame/card-texts.tsx";
import { ToolCard, ToolCardBody, ToolCardHeader, ToolCardStatus } from "./frame/tool-card.tsx";
import { useFold } from "./frame/use-fold.ts";

/**
 * Operations without an entry here, "status" among them, fall back to the branch icon.
 */
const icons = new Map([
  ["diff", <FileDiff key="diff" />],
  ["log", <History key="log" />],
  ["show_commit", <GitCommitHorizontal key="show_commit" />],
  ["show_file", <FileClock key="show_file" />],
  ["restore_file", <RotateCcw key="restore_file" />],
]);

export function GitCard({ properties, content, state }: CardInput) {
  const { t } = useTranslator("chat");
  const fold = useFold();
  const { path = "", detail_format: format } = properties;
  // Uses || so that an empty attribute also counts as "status", as it does in git-texts.
  const operation = properties.operation || "status";
  const body = content.trim();
  // Parsed only when the tag says its detail is a status; null means the body is to be shown as
  // text or not at all.
  const details = useMemo(
    () => (format === "status" ? parseGitStatusDetails(body) : null),
    [format, body],
  );
  // A status body that did not parse is not offered: operation "status" with the text "oops" gives
  // a card without chevron or body, while "log" with the same text opens on a code block.
  const isExpandable = body !== "" && (details !== null || operation !== "status");
  const isRestore = operation === "restore_file";
  // Both titles are built up front. Every state but "pending" shows the second, and the summary
  // joins it only when the state is "finished". A finished restore also gets a status icon,
  // through its empty label; other operations show none.
  const [running, done] = gitTitles(t, properties);
  return (
    <ToolCard
      accentColor={isRestore ? "amber" : "slate"}
      state={state}
      fold={isExpandable ? fold : undefined}
      title={path || undefined}
      aria-live={state === "pending" && !isExpandable ? "polite" : undefined}
      className={cn(isRestore && "border-warn-line bg-warn-wash")}
      data-testid="velkrin-studio-git"
    >
      <ToolCardHeader
        icon={icons.get(operation) ?? <GitBranch />}
        end={
          <ToolCardStatus
            pending={t("git.inProgress")}
            aborted={t("git.didNotFinish")}
            finished={isRestore ? "" : undefined}
          />
        }
      >
        <ToolCardTitle>{state === "pending" ? running : done}</ToolCardTitle>
        {state === "finished" && (
          <ToolCardTitle className="max-w-9/20 shrink-0 text-small font-normal text-3">
            {gitSummary(t, properties)}
          </ToolCardTitle>
        )}
      </ToolCardHeader>
      {isExpandable && (
        <ToolCardBody>
          {details ? (
            <GitStatusDetailsView details={details} />
          ) : (
            <CodeBlock language={gitDetailHighlightLanguage(path, format)} code={body} />
          )}
        </ToolCardBody>
      )}
    </ToolCard>
  );
}

/**
 * Walks the groups in their fixed order. An empty group passes false as its children, so its
 * section renders nothing, heading included. The path serves as the key, so it has to be unique
 * within its group.
 */
function GitStatusDetailsView({ details }: { details: GitStatusDetails }) {
  const { t } = useTranslator("chat");
  return (
    <div className="flex max-h-md flex-col gap-2 overflow-y-auto px-1">
      <ToolCardNote>
        {details.detached
          ? t("git.detachedHead")
          : t("git.branch", { branch: details.branch ?? "—" })}
      </ToolCardNote>
      {gitStatusGroups.map((group) => (
        <ToolCardSection key={group} label={t(`git.${group}`, { count: details[group].length })}>
          {details[group].length > 0 &&
            details[group].map((path) => <ToolCardPathLine key={path} path={path} />)}
        </ToolCardSection>
      ))}
    </div>
  );
}
