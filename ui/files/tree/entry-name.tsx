/*
 * Renders the name of a file or folder with its link icon and its change dot. The marker picks one
 * entry of a shared table, which supplies the dot's colour, the text style and the label, so a new
 * kind of marker needs an entry there.
 */
import { Link2 } from "lucide-react";
import { cn } from "#ui/kit/cn.ts";
import { Dot } from "#ui/kit/dot.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { splitPathForDisplay } from "#ui/shared/file-names.ts";
import { revealTurned } from "#ui/shared/user-input/consent-preview.ts";
import type { FileChangeMarker } from "./change-markers.ts";

/**
 * `as const` keeps the values as literal types, so the dot variants and text keys can be checked
 * where they are used.
 */
const markers = {
  unsaved: {
    dot: "warn",
    nameClass: "font-medium text-warn",
    ofFile: "preview.unsavedChanges",
    ofFolder: "preview.folderHasUnsavedChanges",
  },
  uncommitted: {
    dot: "accent",
    nameClass: "font-medium text-accent",
    ofFile: "preview.uncommittedChanges",
    ofFolder: "preview.folderHasUncommittedChanges",
  },
} as const;

interface EntryNameProps {
  /** Or the whole path, whose folders give way first. */
  name: string;
  marker: FileChangeMarker | undefined;
  isDirectory?: boolean;
  isLinked?: boolean;
}

export function EntryName({ name, marker, isDirectory = false, isLinked = false }: EntryNameProps) {
  const { t } = useTranslator("home");
  // The split comes after `revealTurned`, so both parts are taken from the text it returns. The
  // folder part may shrink, while the file's own name does not and is cut only at the full width.
  const { dir, name: ownName } = splitPathForDisplay(revealTurned(name));
  return (
    <span className="flex items-center gap-1.5">
      <span className={cn("flex min-w-0", marker && !isDirectory && markers[marker].nameClass)}>
        {dir && <span className="truncate">{dir}</span>}
        <span className="max-w-full shrink-0 truncate">{ownName}</span>
      </span>
      {isLinked && (
        <Link2
          role="img"
          aria-label={t("files.tree.linkedFromAnotherProject")}
          className="text-3 icon-12"
        />
      )}
      {marker && <MarkerDot marker={marker} isDirectory={isDirectory} />}
    </span>
  );
}

function MarkerDot({ marker, isDirectory }: { marker: FileChangeMarker; isDirectory: boolean }) {
  const { t } = useTranslator("home");
  const { dot, ofFile, ofFolder } = markers[marker];
  // A folder's name keeps its normal colour, so the dot and this label alone say that something
  // inside has changed.
  return <Dot variant={dot} label={t(isDirectory ? ofFolder : ofFile)} />;
}
