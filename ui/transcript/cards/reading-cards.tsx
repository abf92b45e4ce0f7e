/*
 * Draws the results of reading: a file, a directory listing, a guide, the files used as context
 * and the hits of a code search. Attributes are strings or missing, so flags are compared with
 * "true" and missing parts fall back or drop out. The last two cards reduce their input to a list
 * of paths and share the chips at the end, which split a path into name and directory. The file
 * card stands apart as a plain line that neither folds nor shows a state.
 */
import { BookOpen, File, Files, FolderTree, SearchCode } from "lucide-react";
import { useMemo } from "react";
import { splitPathForDisplay } from "#ui/shared/file-names.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { CardInput } from "./frame/card-input.ts";
import {
  ToolCardFact,
  ToolCardNote,
  ToolCardOutput,
  ToolCardPathLine,
  ToolCardTitle,
} from "./frame/card-texts.tsx";
import {
  ToolCard,
  ToolCardBadge,
  ToolCardBody,
  ToolCardHeader,
  ToolCardStatus,
} from "./frame/tool-card.tsx";
import { useFold, useSelfFolding } from "./frame/use-fold.ts";

/** One quiet line without a frame. */
export function ReadFileCard({ properties, content }: CardInput) {
  const { t } = useTranslator("chat");
  const { path, start_line: start, end_line: end } = properties;
  // The empty string stands in for a missing path so that the split has text to work on; path and
  // range are then both left out of the line.
  const { dir, name } = splitPathForDisplay(path ?? "");
  const range = end ? `:L${start || 1}-L${end}` : start ? `:L${start}` : "";
  return (
    <div className="text-ui">
      <div className="flex h-slim items-center gap-1.5 text-3 icon-14">
        <File />
        <span className="font-medium text-2">{t("transcript.cards.read")}</span>
        <ToolCardBadge color="sky">{properties.app_name}</ToolCardBadge>
        {path && (
          <span title={path + range} className="truncate">
            {dir}
            <span className="font-medium text-1">{name}</span>
            {range}
          </span>
        )}
      </div>
      <ToolCardNote className="pl-chip">{content}</ToolCardNote>
    </div>
  );
}

export function ListFilesCard({ properties, content, state }: CardInput) {
  const { t } = useTranslator("chat");
  const fold = useFold();
  // The first of the two attributes that is not empty decides, so include_ignored="false" wins
  // over include_hidden="true".
  const includesIgnored = (properties.include_ignored || properties.include_hidden) === "true";
  return (
    <ToolCard accentColor="slate" state={state} fold={fold} data-testid="velkrin-studio-list-files">
      <ToolCardHeader
        icon={<FolderTree />}
        end={<ToolCardStatus pending={t("transcript.cards.listing")} />}
      >
        <ToolCardTitle>{properties.directory || t("transcript.cards.listFiles")}</ToolCardTitle>
        <ToolCardBadge color="sky">{properties.app_name}</ToolCardBadge>
        <ToolCardBadge>
          {properties.recursive === "true" && t("transcript.cards.recursive")}
        </ToolCardBadge>
        <ToolCardBadge>{includesIgnored && t("transcript.cards.includeIgnored")}</ToolCardBadge>
      </ToolCardHeader>
      <ToolCardBody>
        <ToolCardOutput>{content}</ToolCardOutput>
      </ToolCardBody>
    </ToolCard>
  );
}

export function ReadGuideCard({ properties: { name }, content, state }: CardInput) {
  const { t } = useTranslator("chat");
  const fold = useFold();
  return (
    <ToolCard accentColor="indigo" state={state} fold={fold}>
      <ToolCardHeader icon={<BookOpen />} end={<ToolCardStatus pending="" aborted="" />}>
        <ToolCardBadge>{t("guide")}</ToolCardBadge>
        <ToolCardTitle>{name}</ToolCardTitle>
      </ToolCardHeader>
      <ToolCardBody>
        <ToolCardOutput className="max-h-md">{content}</ToolCardOutput>
      </ToolCardBody>
    </ToolCard>
  );
}

export function CodebaseContextCard({ properties: { files }, state }: CardInput) {
  const { t } = useTranslator("chat");
  // The fold follows whether the call is still pending, while the other folding cards here use the
  // plain fold.
  const fold = useSelfFolding(state === "pending");
  // Splitting an empty string gives a list with one empty path, and the header would count 1 file.
  // A missing or empty attribute is therefore caught first.
  const paths = files ? files.split(",") : [];
  return (
    <ToolCard state={state} fold={fold}>
      <ToolCardHeader icon={<Files />} end={<ToolCardStatus pending="" />}>
        <ToolCardBadge>{t("transcript.cards.codebaseContext")}</ToolCardBadge>
        <ToolCardFact>
          {paths.length > 0 && t("transcript.cards.usingFiles", { count: paths.length })}
        </ToolCardFact>
      </ToolCardHeader>
      <ToolCardBody>
        <ContextFileChips paths={paths} />
      </ToolCardBody>
    </ToolCard>
  );
}

export function CodeSearchResultCard({ content }: CardInput) {
  const { t } = useTranslator("chat");
  const fold = useFold();
  // Keeps lines whose first visible character is not an angle bracket, which drops blank lines and
  // lines of markup. A body with "src/a.ts", a blank line and a line of markup leaves one path,
  // and the header counts 1. Blanks around a path stay here and are trimmed for its chip.
  const paths = useMemo(
    () => content.split("\n").filter((line) => /^\s*[^\s<>]/.test(line)),
    [content],
  );
  return (
    <ToolCard accentColor="indigo" fold={fold}>
      <ToolCardHeader icon={<SearchCode />}>
        <ToolCardBadge>{t("transcript.cards.codeSearchResult")}</ToolCardBadge>
        <ToolCardFact>
          {paths.length > 0 && t("transcript.cards.foundFiles", { count: paths.length })}
        </ToolCardFact>
      </ToolCardHeader>
      <ToolCardBody>
        <ContextFileChips paths={paths} />
      </ToolCardBody>
    </ToolCard>
  );
}

/**
 * The index serves as key because the same path may be listed twice, and equal keys would confuse
 * React.
 */
function ContextFileChips({ paths }: { paths: string[] }) {
  if (paths.length === 0) return null;
  return (
    <div className="flex max-h-md flex-wrap gap-1 overflow-y-auto">
      {paths.map((path, index) => (
        <ContextFileChip key={index} path={path.trim()} />
      ))}
    </div>
  );
}

/**
 * When the split yields no name, the path is shown whole and the directory line is left out.
 */
function ContextFileChip({ path }: { path: string }) {
  const { dir, name } = splitPathForDisplay(path);
  return (
    <div className="flex min-w-0 gap-1.5 rounded-2 bg-sunken px-2 py-1 text-small icon-12">
      <File className="mt-0.5 text-3" />
      <div className="min-w-0">
        <div className="truncate font-medium">{name || path}</div>
        {name && <ToolCardPathLine path={dir} />}
      </div>
    </div>
  );
}
