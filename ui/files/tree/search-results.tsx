/*
 * Flattens the search hits and the snippets of unfolded files into one list of rows, which a
 * virtualized tree renders. A click on a file row changes the set of unfolded paths, the rows are
 * computed again, and the snippets follow their file. A click on a snippet passes its path and
 * line to the caller. The status line, the error and the empty notice above the tree follow the
 * same search state.
 */
import { useState } from "react";
import { Virtuoso } from "react-virtuoso";
import type { FileSearchHit } from "#bridge/contracts/app.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { objectKey } from "#ui/kit/object-key.ts";
import { Tree, TreeRow } from "#ui/kit/tree.tsx";
import { withMember, withoutMember } from "#ui/base/state/collections.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { FileChangeMarker } from "./change-markers.ts";
import { EntryName } from "./entry-name.tsx";
import { RowActions } from "./file-tree.tsx";
import { MentionButton } from "./mention-button.tsx";
import { type FileSearch, matchCountOf } from "./use-search-app-files.ts";

type Snippet = NonNullable<FileSearchHit["snippets"]>[number];

interface SearchResultsProps {
  search: FileSearch;
  markerOf: (path: string) => FileChangeMarker | undefined;
  onOpen: (path: string, line: number) => void;
}

/** The files that match. A file unfolds to its matching lines, and a line opens the file. */
export function SearchResults({
  search: { results, loading, error },
  markerOf,
  onOpen,
}: SearchResultsProps) {
  const { t } = useTranslator("home");
  // Holds paths rather than hits, so a file stays unfolded when new results contain it again. A
  // path that is no longer found has no effect on the rows.
  const [unfolded, setUnfolded] = useState<ReadonlySet<string>>(new Set());
  // Two hits, of which the first is unfolded and has three snippets, give five rows: file, three
  // snippets, file. Snippet rows carry their hit too, because the path to open is taken from it.
  const rows = results.flatMap((hit): { hit: FileSearchHit; snippet?: Snippet }[] => [
    { hit },
    ...(unfolded.has(hit.path) ? (hit.snippets ?? []) : []).map((snippet) => ({ hit, snippet })),
  ]);

  const renderFile = (hit: FileSearchHit) => {
    const { path } = hit;
    return (
      <TreeRow
        data-testid="file-tree-file"
        data-path={path}
        data-marker={markerOf(path)}
        className="mx-1 pr-1"
        level={0}
        expanded={unfolded.has(path)}
        trailing={
          <>
            <RowActions>
              <MentionButton path={path} />
            </RowActions>
            <Badge>{matchCountOf(hit)}</Badge>
          </>
        }
        onClick={() =>
          setUnfolded((unfolded.has(path) ? withoutMember : withMember)(unfolded, path))
        }
      >
        <EntryName name={path} marker={markerOf(path)} />
      </TreeRow>
    );
  };
  // The text before the match is limited to a third of the row and the text after it is cut with
  // an ellipsis, while whitespace is kept as in the source.
  const renderSnippet = (path: string, { line, before, match, after }: Snippet) => (
    <TreeRow
      className="mx-1 font-mono text-micro text-2"
      style={{ paddingLeft: "var(--spacing-2)" }}
      level={1}
      onClick={() => onOpen(path, line)}
    >
      <span className="flex whitespace-pre">
        {/* A long line gives way at its start, so that the match stays in view. */}
        <span className="flex max-w-1/3 shrink-0 justify-end overflow-hidden">{before}</span>
        <mark className="rounded-1 bg-warn-line text-1">{match}</mark>
        <span className="overflow-hidden text-ellipsis">{after}</span>
      </span>
    </TreeRow>
  );

  // The status counts files, whereas the badge on a row counts the snippets of that file. Row keys
  // come from the snippet or hit object and not from the index, since unfolding a file shifts the
  // index of each row below it.
  return (
    <>
      <p role="status" className="px-3 pb-1 text-small text-3">
        {loading ? t("preview.searchingFiles") : t("preview.match", { count: results.length })}
      </p>
      {error && (
        <p role="alert" className="px-3 py-1 text-small wrap-anywhere text-danger">
          {error.message}
        </p>
      )}
      {!loading && !error && results.length === 0 && (
        <p className="px-3 py-1 text-small text-2">{t("preview.noFilesMatchedSearch")}</p>
      )}
      <Tree aria-label={t("preview.searchFileContents")} className="min-h-0 flex-1">
        <Virtuoso
          role="group"
          tabIndex={-1}
          data={rows}
          increaseViewportBy={100}
          computeItemKey={(_index, { hit, snippet }) => objectKey(snippet ?? hit)}
          itemContent={(_index, { hit, snippet }) =>
            snippet ? renderSnippet(hit.path, snippet) : renderFile(hit)
          }
        />
      </Tree>
    </>
  );
}
