/*
 * Shows one docx file as an editable document, with a toolbar, an optional outline and the blocks
 * in pages. The session holds the blocks, the history and the map from area ids to their elements,
 * while React state here keeps just the focused area, the wanted area and whether the outline is
 * open. What is typed lives in the elements, so input events are reported to the session instead
 * of being rendered back. Undo, redo and outline jumps first get the page of their target
 * rendered, and look up its element after that.
 */
import { ListTree, Plus } from "lucide-react";
import {
  type KeyboardEvent,
  useDeferredValue,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
} from "react";
import { flushSync } from "react-dom";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { shortcutKey } from "#bridge/shared/shortcut-key.ts";
import { Button } from "#ui/kit/button.tsx";
import { cn } from "#ui/kit/cn.ts";
import { hasCommandModifier } from "#ui/kit/platform.ts";
import { LazyMount } from "#ui/kit/lazy-mount.tsx";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import type { ViewedFile } from "../../viewers/viewed-file.ts";
import { EditedFile } from "../edited-file.tsx";
import { parseOfficeFile } from "../office-file.tsx";
import type { LoadSession } from "../open-office-file.ts";
import { type HistoryStep, redo, undo } from "../history.ts";
import { useFirstFocus } from "../../use-first-focus.ts";
import {
  HistoryControls,
  SaveControls,
  type SavedFileProps,
  Toolbar,
  ToolbarGroup,
} from "../toolbar.tsx";
import { leaveWithArrow, placeCaret } from "./area-content.ts";
import { BlockView } from "./block-view.tsx";
import { countNotesAbove, itemNumbersOf, outlineOf, statisticsOf } from "./blocks.ts";
import { DocumentControls } from "./document-controls.tsx";
import { copyAcrossAreas, runEditingCommand } from "./editable-area.tsx";
import { markSelectedNotes } from "./note-signs.ts";
import { DocumentSession, holdsArea, withTypedText } from "./session.ts";

/**
 * Parsing comes first, so a file that fails to parse never gets a session. A session that starts
 * from unsaved content counts as edited from the beginning.
 */
const loadDocument: LoadSession<DocumentSession> = async (file, writeUnlessChanged, unsaved) =>
  new DocumentSession(await parseOfficeFile("docx", file, unsaved), {
    // What writeUnlessChanged hands in is spread last, so it wins over a field of the same name.
    onSave: (document) =>
      writeUnlessChanged((edits) =>
        ipcClient.office.writeDocxFile({
          appId: file.appId,
          relPath: file.filePath,
          document,
          ...edits,
        }),
      ),
    encode: (tree) => ipcClient.office.encodeFile({ kind: "docx", tree }),
    isEdited: unsaved !== undefined,
  });

/**
 * Each pair is the kind given to session.insert and the label of its button. The buttons below the
 * document pass no area id, unlike the insert control of the toolbar, which passes the focused
 * one.
 */
const appended = [
  ["paragraph", phrase("home:files.office.paragraph")],
  ["table", phrase("home:files.office.table")],
  ["callout", phrase("home:files.office.calloutCard")],
  ["divider", phrase("home:files.office.divider")],
] as const;

/** A long document is rendered where it is in view. Its areas keep what was typed into them. */
const pageSize = 50;
/**
 * A guess for one block, used for the height of a page before it is rendered: a full page of 50
 * blocks counts as 1600.
 */
const blockHeight = 32;

/** Word processors open a field with these keys, to find, go to, replace or link something. */
const fieldKeys = ["f", "g", "h", "k"];

/**
 * The index is the level of an outline entry, so level 2 gets "pl-4" and the entry at 0 adds
 * nothing.
 */
const outlineLooks = ["", "font-semibold text-1", "pl-4", "pl-6 text-micro", "pl-8 text-micro"];

export default function DocxEditor(file: ViewedFile) {
  return (
    <EditedFile file={file} load={loadDocument}>
      {(session, onDiscard) => (
        <LoadedDocument fileLabel={file.filePath} session={session} onDiscard={onDiscard} />
      )}
    </EditedFile>
  );
}

/** The area that an event of the page belongs to. */
const areaIdOf = ({ target }: { target: EventTarget | null }) =>
  target instanceof Element ? target.closest<HTMLElement>("[data-area]")?.dataset.area : undefined;

function LoadedDocument({ session, ...file }: SavedFileProps & { session: DocumentSession }) {
  const { t } = useTranslator("home");
  const { areas } = session;
  // React compares snapshots by identity, so session.state must stay the same object until
  // something changes. The subscribe function is passed without its session and has to work that
  // way.
  const { history } = useSyncExternalStore(session.subscribe, () => session.state);
  const { blocks } = history.present;
  const article = useRef<HTMLElement>(null);
  // Set on focus and not cleared on blur, so a click on a toolbar button still knows which area it
  // is meant for.
  const [focusedId, setFocusedId] = useState<string>();
  const [isOutlineOpen, setOutlineOpen] = useState(false);
  // The page with this area is rendered even out of view, until another area is wanted.
  const [wantedId, setWantedId] = useState<string>();
  // 120 blocks give pages of 50, 50 and 20, and an empty document gives none.
  const pages = useMemo(
    () =>
      Array.from({ length: Math.ceil(blocks.length / pageSize) }, (_, page) =>
        blocks.slice(page * pageSize, (page + 1) * pageSize),
      ),
    [blocks],
  );
  // The find returns the very arrays in pages, which the includes below compares by identity. An
  // id found nowhere gives undefined, which matches no page.
  const wantedPages = [wantedId, session.resumedAreaId].map((id) =>
    pages.find((page) => page.some((block) => holdsArea(block, id))),
  );
  const itemNumbers = useMemo(() => itemNumbersOf(blocks, session.numbering), [blocks, session]);
  // The outline, the word count and the note counts may lag behind fast changes for a moment, so
  // that typing does not wait for them.
  const present = useDeferredValue(history.present);
  const shown = useMemo(() => withTypedText(present), [present]);
  // The page size must be the one used for pages, as the results are matched by index. They set
  // the note counters at the start of each page, because pages that are not rendered count
  // nothing.
  const notesAbove = useMemo(() => countNotesAbove(shown, pageSize), [shown]);
  const outline = useMemo(() => outlineOf(shown), [shown]);
  const { words, minutes } = useMemo(() => statisticsOf(shown), [shown]);
  // Matches a block by its own id alone. In an area inside a block, with an id of its own, nothing
  // is selected and the toolbar gets no look.
  const selected = blocks.find(({ id }) => id === focusedId);
  const focusedArea = areas.get(focusedId ?? "");

  function format(command: string) {
    // The area may have left the page since it was focused, and a command would then go to
    // whatever has the focus.
    if (!focusedArea?.isConnected) return;
    // Editing commands act on the active element, which may be a toolbar button by now.
    focusedArea.focus();
    runEditingCommand(command);
  }

  function travel(step: HistoryStep) {
    const caret = session.travel(step);
    if (!caret) return;
    // Committed at once, so that a page out of view is rendered and its areas are registered
    // before the lookup below.
    flushSync(() => setWantedId(caret.areaId));
    const area = areas.get(caret.areaId);
    if (!area?.isConnected) return;
    placeCaret(area, caret.path);
    area.scrollIntoView({ block: "nearest" });
  }

  // Runs after the areas are attached and before the browser paints.
  useLayoutEffect(() => session.restoreCaret(), [session]);
  useFirstFocus(
    () => [...areas.values()].every(({ textContent }) => textContent === ""),
    () => [...areas.values()][0]?.focus(),
  );

  // The browser's own history knows nothing of paragraphs that were added or deleted.
  const handleBeforeInput = useEffectEvent((event: InputEvent) => {
    // Other kinds of input, also the event without a type from runEditingCommand, find no step
    // here and let the session note the caret before the text changes.
    const step = { historyUndo: undo, historyRedo: redo }[event.inputType];
    if (step) {
      event.preventDefault();
      travel(step);
    } else session.noteCaret(areaIdOf(event) ?? "");
  });
  useEffect(() => {
    const { current } = article;
    const listener = (event: InputEvent) => handleBeforeInput(event);
    // React's own onBeforeInput is not this native event and lacks its inputType, so the listener
    // is added by hand.
    current?.addEventListener("beforeinput", listener);
    return () => current?.removeEventListener("beforeinput", listener);
  }, []);

  useEffect(() => {
    const listener = () => article.current && markSelectedNotes(article.current);
    document.addEventListener("selectionchange", listener);
    return () => document.removeEventListener("selectionchange", listener);
  }, []);

  useEffect(() => {
    const listener = (event: Event) =>
      article.current && copyAcrossAreas(event, article.current, session);
    // The copy handler of an area runs before the event gets to the document. If it has filled the
    // clipboard, the default is prevented and copyAcrossAreas does nothing.
    document.addEventListener("copy", listener);
    return () => document.removeEventListener("copy", listener);
  }, [session]);

  function handleKey(event: KeyboardEvent) {
    // Windows reports AltGr as Ctrl with Alt, so characters typed with it would otherwise trigger
    // shortcuts.
    if (!(event.ctrlKey || event.metaKey) || event.getModifierState("AltGraph")) return;
    const key = shortcutKey(event);
    if (key === "s") void session.save();
    else if (key === "z") travel(event.shiftKey ? redo : undo);
    else if (key === "y") travel(redo);
    // Chromium on Linux underlines nothing by itself.
    else if (key === "u") format("underline");
    // There is none here, and what he types for it must not go into the text.
    else if (hasCommandModifier(event) && fieldKeys.includes(key)) {
      focusedArea?.blur();
      getSelection()?.removeAllRanges();
    } else return;
    // Reached for handled keys alone. For undo, this also keeps the browser from sending its own
    // historyUndo, which would take a second step.
    event.preventDefault();
    event.stopPropagation();
  }

  function goTo(id: string) {
    // What is rendered on the way to a far place would end a smooth movement.
    const behavior = areas.get(id)?.isConnected ? "smooth" : "instant";
    // The behavior above has to be read before this, since the area may be connected afterwards in
    // any case.
    flushSync(() => setWantedId(id));
    // Focus alone would jump to the area, so scrolling is left to the next line.
    areas.get(id)?.focus({ preventScroll: true });
    areas.get(id)?.scrollIntoView({ behavior, block: "center" });
  }

  return (
    <div className="flex h-full min-w-0 flex-col bg-paper" onKeyDown={handleKey}>
      <Toolbar>
        <HistoryControls history={history} onTravel={travel} />
        <DocumentControls
          look={selected && "look" in selected ? selected.look : undefined}
          focusedArea={focusedArea}
          onFormat={format}
          onLook={(change) => focusedId && session.setLook(focusedId, change)}
          onInsert={(kind) => session.insert(kind, focusedId)}
        />
        <ToolbarGroup>
          {outline.length > 0 && (
            <Button
              size="sm"
              variant="ghost"
              aria-pressed={isOutlineOpen}
              onClick={() => setOutlineOpen(!isOutlineOpen)}
            >
              <ListTree />
              {t("files.office.outline")}
            </Button>
          )}
          <span className="px-1 text-micro text-3">
            {t("files.office.wordsM", { count: words, minutes })}
          </span>
        </ToolbarGroup>
        <SaveControls session={session} {...file} />
      </Toolbar>
      <div className="flex min-h-0 flex-1">
        {isOutlineOpen && outline.length > 0 && (
          <nav className="w-xs shrink-0 overflow-y-auto border-r p-1 text-small text-2">
            <h2 className="px-2 py-1.5 font-semibold">{t("files.office.documentOutline")}</h2>
            {outline.map(({ id, level, text }) => (
              <button
                key={id}
                className={cn(
                  "block w-full truncate rounded-2 px-2 py-1 text-left hover:bg-hover",
                  outlineLooks[level],
                )}
                onClick={() => goTo(id)}
              >
                {text}
              </button>
            ))}
          </nav>
        )}
        <div className="min-w-0 flex-1 overflow-y-auto bg-sunken p-3">
          <article
            className="mx-auto flex max-w-2xl flex-col gap-2 border bg-paper px-6 py-6 text-read [counter-reset:footnote_endnote]"
            ref={article}
            onKeyDown={({ nativeEvent }) => leaveWithArrow(nativeEvent)}
            onInput={(event) => {
              // A cut arrives here once, as deleteByCut: copyText stops the input event of its
              // delete command and sends this one instead.
              const areaId = areaIdOf(event);
              if (areaId) session.noteTyping(areaId, event.nativeEvent);
            }}
            onFocus={({ target }) => target.dataset.area && setFocusedId(target.dataset.area)}
          >
            {pages.map((page, index) => (
              <LazyMount
                key={index}
                estimateHeight={() => page.length * blockHeight}
                // The last takes what is added to the document.
                eager={pages.length <= 10 || page === pages.at(-1) || wantedPages.includes(page)}
              >
                <div className="flex flex-col gap-2" style={{ counterSet: notesAbove[index] }}>
                  {page.map((block) => (
                    <BlockView
                      key={block.id}
                      block={block}
                      itemNumber={itemNumbers.get(block.id)}
                      session={session}
                    />
                  ))}
                </div>
              </LazyMount>
            ))}
          </article>
          <div className="mt-2 flex flex-wrap justify-center gap-1">
            {appended.map(([kind, label]) => (
              <Button key={kind} size="sm" variant="ghost" onClick={() => session.insert(kind)}>
                <Plus /> {t(label)}
              </Button>
            ))}
          </div>
        </div>
      </div>
    </div>
  );
}
