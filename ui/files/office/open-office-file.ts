import type { useStore } from "jotai";
import type { SavedFile } from "#bridge/contracts/common.ts";
import { isConflict } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { showWarning } from "#ui/base/toasts/toasts.tsx";
import { phrase } from "#ui/base/translations/translator.ts";
import {
  type AppFile,
  editorModelUri,
  keptEditsAtom,
  publishEditStateAtom,
  savedState,
} from "../editor/edit-states.ts";
import type { EditSession } from "./edit-session.ts";

type Store = ReturnType<typeof useStore>;

/** Runs a write of the file, which fails when the file has changed since it was read. */
type WriteUnlessChanged = (
  write: (edits: { seen: string | null | undefined }) => Promise<SavedFile>,
) => Promise<void>;

export type LoadSession<Session> = (
  file: AppFile,
  writeUnlessChanged: WriteUnlessChanged,
  /** The file with edits that an earlier run has not saved, as `encode` gave it. */
  unsaved?: string,
) => Promise<Session>;

/** The edits are kept so often: a power cut must not take them along. Those of a large file less often. */
const keepMs = 3_000;

/** To hand over a large file stops the page for a moment: better while the user pauses, if he soon does. */
const pauseMs = 1_000;
const longestWaitMs = 15_000;

interface KeptEdits {
  /** The version of the content that they are based on. */
  version: string | null;
  content: string;
}

/** By `editorModelUri`. A file stays here, also without an editor, while it has unsaved edits. */
const unsavedFiles = new Map<string, OpenOfficeFile>();

const readVersion = ({ appId, filePath }: AppFile) =>
  ipcClient.office.getFileVersion({ appId, relPath: filePath });

/** A file in the spreadsheet or document editor, which the agent may write at the same time. */
export class OpenOfficeFile<Session extends EditSession = EditSession> {
  /** Returns the file with its unsaved edits, else `shown` while it is current, else a new one. */
  static async open<Session extends EditSession>(
    file: AppFile,
    load: LoadSession<Session>,
    store: Store,
    shown?: OpenOfficeFile<Session>,
  ): Promise<OpenOfficeFile<Session>> {
    const unsaved = () => unsavedFiles.get(editorModelUri(file)) as typeof shown;
    const read = async () => {
      const keptAtom = keptEditsAtom<KeptEdits>(file);
      const kept = store.get(keptAtom);
      const restored =
        kept && (await OpenOfficeFile.#read(file, load, store, kept).catch(() => null));
      if (restored) return restored;
      const whole = await OpenOfficeFile.#read(file, load, store, shown);
      // The file can be read, and they can't.
      if (kept) store.set(keptAtom, undefined);
      return whole;
    };
    const result = unsaved() ?? (await read());
    // The user may have begun to edit during the read.
    const current = unsaved() ?? result;
    void current.#noticeChange();
    if (shown && current !== shown) current.session.resume(shown.session, document.activeElement);
    return current;
  }

  static async #read<Session extends EditSession>(
    file: AppFile,
    load: LoadSession<Session>,
    store: Store,
    former?: OpenOfficeFile<Session> | KeptEdits,
  ): Promise<OpenOfficeFile<Session>> {
    const [shown, kept] =
      former instanceof OpenOfficeFile ? [former, undefined] : [undefined, former];
    const present = await readVersion(file);
    const version = kept ? kept.version : present;
    if (shown && shown.#version === version && !shown.#isDiscarded) return shown;
    const write: WriteUnlessChanged = (edits) => opened.#writeUnlessChanged(edits);
    const session = await load(file, write, kept?.content);
    const opened: OpenOfficeFile<Session> = new OpenOfficeFile(file, load, session, version, store);
    if (kept) {
      // The agent may have written the file since.
      opened.#hasConflict = version !== present;
      opened.#publish();
    }
    return opened;
  }

  readonly session: Session;
  readonly #file: AppFile;
  readonly #load: LoadSession<Session>;
  readonly #store: Store;
  readonly #unsubscribe: () => void;
  /** The version of the content that the edits are based on. */
  #version: string | null;
  #isDiscarded = false;
  #isKeeping = false;
  #keepMs = keepMs;
  #changedAt = 0;
  /** What an earlier run has kept, this one has, or the file holds. */
  #kept: unknown;
  #hasConflict = false;
  #mayOverwrite = false;
  /** What the file held at the last conflict. */
  #theirs: OpenOfficeFile<Session> | undefined;

  private constructor(
    file: AppFile,
    load: LoadSession<Session>,
    session: Session,
    version: string | null,
    store: Store,
  ) {
    this.session = session;
    this.#kept = session.present;
    this.#file = file;
    this.#load = load;
    this.#version = version;
    this.#store = store;
    this.#unsubscribe = session.subscribe(() => this.#publish());
  }

  async overwrite(): Promise<void> {
    this.#mayOverwrite = true;
    await this.session.save();
  }

  /** Returns what is to be shown instead; undefined if the file can't be read. */
  async discardEdits(focused: Element | null): Promise<OpenOfficeFile<Session> | undefined> {
    const theirs = this.#theirs ?? (await this.#readAgain());
    this.#unsubscribe();
    this.#forgetKept();
    this.#isDiscarded = true;
    unsavedFiles.delete(editorModelUri(this.#file));
    this.#store.set(publishEditStateAtom, this.#file, savedState);
    theirs?.session.resume(this.session, focused);
    return theirs;
  }

  /** Who only looks at the file would take what he sees for what it holds. */
  async #noticeChange(): Promise<void> {
    const version = this.#version;
    const isAtRest = () =>
      this.#hasEdits && !this.session.state.isSaving && this.#version === version;
    if (!isAtRest()) return;
    const present = await readVersion(this.#file).catch(() => version);
    if (present === version) return;
    const theirs = await this.#readAgain();
    if (!isAtRest()) return;
    this.#theirs = theirs;
    this.#hasConflict = true;
    this.#publish();
  }

  #readAgain(): Promise<OpenOfficeFile<Session> | undefined> {
    return OpenOfficeFile.#read(this.#file, this.#load, this.#store).catch(() => undefined);
  }

  async #writeUnlessChanged(write: Parameters<WriteUnlessChanged>[0]): Promise<void> {
    const seen = this.#mayOverwrite ? undefined : this.#version;
    this.#mayOverwrite = false;
    const { version, warning } = await write({ seen }).catch(async (error: unknown) => {
      this.#hasConflict = false;
      if (!isConflict(error)) throw error;
      // Before the user is asked: when he discards his edits, he types on at once.
      this.#theirs = await this.#readAgain();
      this.#hasConflict = true;
      const { filePath } = this.#file;
      throw new Error(String(phrase("home:files.office.changedOnDisk", { filePath })));
    });
    this.#hasConflict = false;
    this.#theirs = undefined;
    this.#version = version;
    // They are older than the file now, also while there are newer ones.
    this.#forgetKept();
    if (warning) showWarning(warning);
  }

  #keepSoon(): void {
    if (this.#isKeeping || this.session.present === this.#kept) return;
    this.#isKeeping = true;
    setTimeout(() => void this.#keep(), this.#keepMs);
  }

  /** Edits that were neither saved nor discarded. */
  get #hasEdits(): boolean {
    return this.session.isDirty && !this.#isDiscarded;
  }

  async #keep(): Promise<void> {
    const latest = performance.now() + longestWaitMs;
    while (performance.now() < Math.min(latest, this.#changedAt + pauseMs))
      await new Promise((resolve) => setTimeout(resolve, pauseMs / 4));
    if (this.#hasEdits) await this.#keepPresent();
    this.#isKeeping = false;
    if (this.#hasEdits) this.#keepSoon();
  }

  async #keepPresent(): Promise<void> {
    const [{ present }, version, begun] = [this.session, this.#version, performance.now()];
    // A save tells what can't be written.
    const content = await this.session.encode().catch(() => null);
    this.#keepMs = Math.max(keepMs, 20 * (performance.now() - begun));
    // Else it would be older than what was saved meanwhile.
    if (!this.#hasEdits || version !== this.#version) return;
    this.#kept = present;
    if (content !== null)
      this.#store.set(keptEditsAtom<KeptEdits>(this.#file), { version, content });
  }

  /** `saved` is the present state of the session if the file holds it. */
  #forgetKept(saved?: unknown): void {
    this.#kept = saved;
    const keptAtom = keptEditsAtom<KeptEdits>(this.#file);
    if (this.#store.get(keptAtom)) this.#store.set(keptAtom, undefined);
  }

  #publish(): void {
    this.#changedAt = performance.now();
    const { isDirty, state } = this.session;
    const uri = editorModelUri(this.#file);
    if (isDirty || state.isSaving) unsavedFiles.set(uri, this);
    else unsavedFiles.delete(uri);
    this.#hasConflict &&= isDirty;
    if (!isDirty) this.#forgetKept(this.session.present);
    else this.#keepSoon();
    const edits = { isDirty, isSaving: state.isSaving, hasConflict: this.#hasConflict };
    this.#store.set(publishEditStateAtom, this.#file, edits);
  }
}
