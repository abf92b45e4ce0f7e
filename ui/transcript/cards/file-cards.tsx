/*
 * Draws the transcript cards for tags that write, rename, copy or delete a file. The cards change
 * no file themselves: they show the attributes and text of their tag, and only the write card can
 * hand its path to an editor. All are built from the same frame, where ToolCard passes colour,
 * state and fold down through a context that its header, status, badge and body read. Attributes
 * can be missing, so the cards lean on text parts that render nothing for an empty value.
 */
import { useAtomValue } from "jotai";
import { Copy, FileCode, FilePen, Pencil, Trash2, X } from "lucide-react";
import { Suspense, use, useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { cn } from "#ui/kit/cn.ts";
import { CodeBlock } from "#ui/kit/code-block.tsx";
import { fileNameOf } from "#ui/shared/file-names.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { CardViewsContext } from "./card-views.ts";
import { DecisionContext } from "./decision.ts";
import type { CardInput } from "./frame/card-input.ts";
import {
  ToolCardFileTitle,
  ToolCardLines,
  ToolCardNote,
  ToolCardPathLine,
  ToolCardTitle,
} from "./frame/card-texts.tsx";
import {
  didNotFinish,
  keepClick,
  ToolCard,
  ToolCardBadge,
  ToolCardBody,
  ToolCardHeader,
  ToolCardStatus,
} from "./frame/tool-card.tsx";
import { useFold } from "./frame/use-fold.ts";

/**
 * One fold is shared by the frame, which toggles it on a click, and the edit button, which only
 * ever opens it. The description is clamped to two lines while the card is closed and shown
 * unclamped once it is open.
 */
export function WriteFileCard({ properties: { path, description }, content, state }: CardInput) {
  const { t } = useTranslator("chat");
  const fold = useFold();
  const [isEditing, setEditing] = useState(false);
  // The editor comes from the context and may be absent. Then there is no edit button, and the
  // body keeps to the code block.
  const { FileEditor } = use(CardViewsContext);
  const appId = useAtomValue(selectedAppIdAtom);
  // Null passes as written, just like "approved"; any other decision hides the edit button even
  // when the state is "finished".
  const decision = use(DecisionContext);
  // The button edits the file itself, which does not hold what is only proposed, or was cut off.
  const isWritten = state === "finished" && (decision === null || decision === "approved");
  const editButton = FileEditor && path && isWritten && (
    <Button
      variant="ghost"
      size="sm"
      onClick={(event) => {
        // Must stop the event, or the frame's own handler would run after this one. On an open
        // card it would call setExpanded(false) after the true below, and the editor would vanish
        // as it was asked for.
        keepClick(event);
        setEditing(!isEditing);
        // Runs on closing the editor too, so the card stays open and shows the code block in the
        // editor's place.
        fold.setExpanded(true);
      }}
    >
      {isEditing ? <X /> : <Pencil />}
      {/* Not "Cancel": the editor has saved what was typed. */}
      {isEditing ? t("common:close") : t("common:edit")}
    </Button>
  );
  return (
    <ToolCard state={state} fold={fold}>
      <ToolCardHeader
        icon={<FileCode />}
        end={
          <>
            <ToolCardStatus pending={t("transcript.cards.writing")} aborted={didNotFinish} />
            {editButton}
          </>
        }
      >
        <ToolCardFileTitle path={path} />
      </ToolCardHeader>
      <ToolCardLines>
        <ToolCardNote
          label={t("transcript.cards.summary")}
          className={cn(!fold.isExpanded && "line-clamp-2")}
        >
          {description}
        </ToolCardNote>
      </ToolCardLines>
      <ToolCardBody>
        {isEditing && FileEditor && path ? (
          <div className="h-md overflow-hidden rounded-2 border">
            <Suspense>
              <FileEditor appId={appId} filePath={path} />
            </Suspense>
          </div>
        ) : (
          <CodeBlock language="typescript" code={content} />
        )}
      </ToolCardBody>
    </ToolCard>
  );
}

/**
 * Takes no state and no fold, so this card shows no status and does not react to clicks. The
 * filter drops a missing side before the join: "a/old.ts" and "a/new.ts" give "old.ts → new.ts",
 * while a lone path gives its name without an arrow.
 */
export function RenameFileCard({ properties: { from = "", to = "" }, content }: CardInput) {
  const { t } = useTranslator("chat");
  return (
    <ToolCard accentColor="amber">
      <ToolCardHeader icon={<FilePen />}>
        <ToolCardTitle>{[from, to].filter(Boolean).map(fileNameOf).join(" → ")}</ToolCardTitle>
        <ToolCardBadge>{t("transcript.cards.rename")}</ToolCardBadge>
      </ToolCardHeader>
      <ToolCardLines>
        <ToolCardPathLine label={t("transcript.cards.from")} path={from} />
        <ToolCardPathLine label={t("transcript.cards.to")} path={to} />
        <ToolCardNote>{content}</ToolCardNote>
      </ToolCardLines>
    </ToolCard>
  );
}

/** An absolute path, or a file of the media folder: its name would tell the user nothing. */
const mediaSource = /^\/|^[a-z]:\\|\.(?:velkrinStudio|morvint)\/media\//i;

/**
 * The title is the target's name; without a target it is the source's, less its "attachments:"
 * prefix, so "attachments:logo.png" reads "logo.png". The source line is left out for paths such
 * as "/tmp/a.png" or "C:\a.png" and kept for "src/a.png". Both the description and the content
 * become notes, and an empty one disappears.
 */
export function CopyFileCard({
  properties: { from = "", to = "", description },
  content,
  state,
}: CardInput) {
  const { t } = useTranslator("chat");
  return (
    <ToolCard accentColor="teal" state={state}>
      <ToolCardHeader
        icon={<Copy />}
        end={
          // What became of it is not known here: it may wait for approval, or have failed.
          <ToolCardStatus pending={t("transcript.cards.copying")} aborted={didNotFinish} />
        }
      >
        <ToolCardTitle>
          {fileNameOf(to) || fileNameOf(from.replace("attachments:", ""))}
        </ToolCardTitle>
        <ToolCardBadge>{t("transcript.cards.copy")}</ToolCardBadge>
      </ToolCardHeader>
      <ToolCardLines>
        {!mediaSource.test(from) && (
          <ToolCardPathLine label={t("transcript.cards.from")} path={from} />
        )}
        <ToolCardPathLine label={t("transcript.cards.to")} path={to} />
        <ToolCardNote>{description}</ToolCardNote>
        <ToolCardNote>{content}</ToolCardNote>
      </ToolCardLines>
    </ToolCard>
  );
}

export function DeleteFileCard({ properties: { path }, content }: CardInput) {
  const { t } = useTranslator("chat");
  return (
    <ToolCard accentColor="red">
      <ToolCardHeader icon={<Trash2 />}>
        <ToolCardFileTitle path={path} />
        <ToolCardBadge>{t("common:delete")}</ToolCardBadge>
      </ToolCardHeader>
      <ToolCardLines>
        <ToolCardNote>{content}</ToolCardNote>
      </ToolCardLines>
    </ToolCard>
  );
}
