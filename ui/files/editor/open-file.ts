import type { Query, QueryClient } from "@tanstack/react-query";
import type { useStore } from "jotai";
import { appFieldName, secretFieldPrefix } from "#bridge/contracts/chat.ts";
import type { ProblemReport } from "#bridge/contracts/misc.ts";
import { ErrorKind, isConflict, isVelkrinStudioError } from "#bridge/shared/errors.ts";
import { toPlainText, toFileText } from "#bridge/shared/line-ends.ts";
import { mergeTexts } from "#bridge/shared/merge-texts.ts";
import { sha256Hex } from "#bridge/shared/sha256.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { appFileContentQuery } from "#ui/base/data/use-app-file-content.ts";
import { begunFieldAtom } from "#ui/base/state/begun.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { showSuccess, showWarning } from "#ui/base/toasts/toasts.tsx";
import { createTextModel, monaco } from "../monaco/monaco.ts";
import { showFailure } from "../path-actions.ts";
import { replaceText } from "./replace-text.ts";
import { changeText, findTextChange, type TextChange } from "./text-change.ts";
import {
  type AppFile,
  editorModelUri,
  type EditState,
  publishEditStateAtom,
  savedState,
} from "./edit-states.ts";

interface Services {
  store: ReturnType<typeof useStore>;
  queryClient: QueryClient;
  texts: { saved: string; conflict: string };
}

/** Typed text goes to the disk after such a pause: a crash must not take it along. */
const pauseMs = 2_000;

const openFiles = new Map<string, OpenFile>();

/**
 * The text of a file while it is being edited. All editors of the file share it, and it outlives
 * them for as long as it has edits that are not on the disk.
 */
export class OpenFile {
  /** Returns the file for one more editor, which must `release` it. */
  static retain(file: AppFile, fileText: string, services: Services): OpenFile {
    const uri = editorModelUri(file);
    const shown = openFiles.get(uri);
    if (shown) shown.#editors++;
    const openFile = shown ?? new OpenFile(file, fileText, services);
    openFiles.set(uri, openFile);
    return openFile;
  }

  readonly model: monaco.editor.ITextModel;
  readonly #file: AppFile;
  readonly #services: Services;
  /** What is not on the disk yet, at the place where it stands. The file may hold secrets. */
  readonly #keptAtom;
  /** From the start there is one: without any, a text that has no edits is given up. */
  #editors = 1;
  #state = savedState;
  /** What the edits are based on: the text last read or written, as in the file and as shown. */
  #base: { fileText: string; editorText: string };
  #nextSave: { overwrite: boolean; isQuiet: boolean } | null = null;
  #pause: ReturnType<typeof setTimeout> | undefined;

  private constructor(file: AppFile, fileText: string, services: Services) {
    this.#file = file;
    this.#services = services;
    const field = appFieldName(`${secretFieldPrefix}file ${file.filePath}`, file.appId);
    this.#keptAtom = begunFieldAtom<TextChange>(field);
    const kept = services.store.get(this.#keptAtom);
    const editorText = toPlainText(fileText);
    this.#base = { fileText, editorText };
    const text = kept ? changeText(editorText, kept) : editorText;
    this.model = createTextModel(text, editorModelUri(file));
    this.model.setEOL(monaco.editor.EndOfLineSequence.LF);
    const onChange = () => {
      this.#update();
      clearTimeout(this.#pause);
      this.#pause = setTimeout(() => void this.#savePaused(), pauseMs);
    };
    this.model.onDidChangeContent(onChange);
    if (kept) onChange();
  }

  release(): void {
    this.#editors--;
    this.#update();
  }

  /** Shows a text that was read from the disk, together with the user's edits. */
  receive({ text }: { text: string }): void {
    if (!this.#state.isSaving) this.#takeOver(text);
  }

  /** Returns false when the user's edits and those in the file touch, and changes nothing then. */
  #takeOver(fileText: string): boolean {
    const [{ editorText }, mine] = [this.#base, this.model.getValue()];
    const merged = mergeTexts(editorText, mine, toPlainText(fileText));
    if (merged === null) return false;
    this.#show(fileText, merged);
    return true;
  }

  /** A save that is asked for during another one follows it. */
  async save({ overwrite = false, isQuiet = false } = {}): Promise<void> {
    if (!this.#state.isDirty && !this.#state.isSaving) return;
    this.#nextSave = { overwrite, isQuiet };
    if (this.#state.isSaving) return;
    this.#update({ isSaving: true });
    while (this.#nextSave && this.#state.isDirty) {
      const next = this.#nextSave;
      this.#nextSave = null;
      await this.#write(next).catch(showFailure);
    }
    this.#update({ isSaving: false });
  }

  async #savePaused(): Promise<void> {
    // In a conflict the user decides.
    if (!this.#state.hasConflict) await this.save({ isQuiet: true });
  }

  /** Gives up the edits for what is on the disk. Undo brings them back. */
  async discardEdits(): Promise<void> {
    const { appId, filePath } = this.#file;
    const { queryClient } = this.#services;
    const query = appFileContentQuery(appId, filePath);
    const read = queryClient.getQueryState(query.queryKey);
    // At once, since the user types on. If the file has changed again, its editor receives that.
    if (read?.status === "success" && read.data !== undefined) {
      this.#show(read.data);
      return;
    }
    try {
      this.#show(await queryClient.fetchQuery(query));
    } catch (error) {
      if (isGone(error)) {
        this.#base = { fileText: "", editorText: this.model.getValue() };
        this.#update();
      } else showFailure(error);
    }
  }

  async #write({ overwrite, isQuiet }: { overwrite: boolean; isQuiet: boolean }): Promise<void> {
    const { appId, filePath } = this.#file;
    const { queryClient, texts } = this.#services;
    const editorText = this.model.getValue();
    const content = toFileText(editorText, this.#base.fileText);
    const seen = overwrite ? undefined : await sha256Hex(this.#base.fileText);
    const edit = { appId, filePath, content, seen };
    const saved = await ipcClient.app.editAppFile(edit).catch((error: unknown) => {
      if (!isConflict(error)) throw error;
    });
    if (!saved) {
      const query = appFileContentQuery(appId, filePath);
      const fileText = await queryClient.fetchQuery(query).catch(() => null);
      if (fileText !== null && this.#takeOver(fileText)) {
        this.#nextSave ??= { overwrite, isQuiet };
        return;
      }
      if (!this.#state.hasConflict) showWarning(texts.conflict);
      this.#update({ hasConflict: true });
      return;
    }

    // A read that began before the write would bring the old text back.
    const { queryKey } = appFileContentQuery(appId, filePath);
    await queryClient.cancelQueries({ queryKey });
    queryClient.setQueryData(queryKey, content);
    // The edit may have brought the first problem. A list of problems stays, to be worked through.
    const problems = queryKeys.problems.byApp({ appId });
    void queryClient.resetQueries({ queryKey: problems, predicate: isCleanReport });
    this.#base = { fileText: content, editorText };
    this.#update({ hasConflict: false });
    if (saved.warning) showWarning(saved.warning);
    else if (!isQuiet) showSuccess(texts.saved);
  }

  #show(fileText: string, shown = toPlainText(fileText)): void {
    if (this.model.isDisposed()) return;
    this.#base = { fileText, editorText: toPlainText(fileText) };
    replaceText(this.model, shown);
    this.#update({ hasConflict: false });
  }

  #update(change: Partial<EditState> = {}): void {
    const { editorText } = this.#base;
    const isDirty =
      this.model.getValueLength() !== editorText.length || this.model.getValue() !== editorText;
    const { isSaving, hasConflict } = { ...this.#state, ...change };
    this.#state = { isDirty, isSaving, hasConflict: hasConflict && isDirty };
    const { store } = this.#services;
    store.set(publishEditStateAtom, this.#file, this.#state);
    store.set(
      this.#keptAtom,
      isDirty ? findTextChange(editorText, this.model.getValue()) : undefined,
    );
    if (this.#editors > 0 || isDirty || isSaving) return;
    openFiles.delete(editorModelUri(this.#file));
    this.model.dispose();
  }
}

/** Whether a file could not be read because it was deleted or moved, or is no longer a text. */
function isGone(error: unknown): boolean {
  const kinds: unknown[] = [ErrorKind.NotFound, ErrorKind.Validation];
  return isVelkrinStudioError(error) && kinds.includes(error.kind);
}

const isCleanReport = ({ state }: Query) =>
  (state.data as ProblemReport | undefined)?.problems.length === 0;
