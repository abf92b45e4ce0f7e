import { errorMessage } from "#bridge/shared/errors.ts";
import { applySearchReplaceBlocks } from "#bridge/shared/response-tags/search-replace.ts";
import { findTextForPrompt } from "#host/apps/files/bounded-reader.ts";
import { type ProjectEntry, readProjectText } from "#host/base/project-folder.ts";
import { isSecretPath, maskSecrets } from "#host/base/secret-files.ts";
import { decodeText } from "#host/base/text-encoding.ts";
import type { ShownTexts } from "../known-files/replaced-texts.ts";
import { placesOfCopy, readFileTags } from "../response-tags/file-tags.ts";
import { type FileTag, findFormerPath, type RenameTag } from "../response-tags/parsers.ts";
import { readCopySource } from "./copy-file.ts";
import { editShownText } from "./edit-shown-text.ts";
import { locateFile } from "./locate.ts";
import { describeFaults } from "./answer-faults.ts";
import type { ChangedText } from "./changed-texts.ts";
import { describeGap, describeLostLines, findObjection, type WrittenText } from "./omitted-code.ts";
import { logger } from "./report.ts";

export interface ChangeIssue {
  tag: FileTag;
  error: string;
  /** What the model may see of the file after all that fits. Absent when it could not be read. */
  fileText: string | undefined;
}

/** Tries the changes of an answer to the texts of files, part by part, and writes nothing. */
export class DryRun {
  /** The files that the parts before this one change, as these leave them. */
  readonly #texts = new Map<string, string>();
  /** What the same files hold before the answer. */
  readonly #former = new Map<string, string>();
  /** What does not fit yet, and will come in another form. */
  #toCome: readonly ChangedText[] = [];
  readonly #renames: RenameTag[] = [];
  /** By the path of each copy, what it is copied from. */
  readonly #copies = new Map<string, string>();
  readonly #fitting: FileTag[] = [];
  readonly #shown: ShownTexts;
  readonly #asked = new Set<string>();
  /** By the names that the answer gives them, the paths of the same files. */
  readonly #paths = new Map<string, string>();

  constructor(shown: ShownTexts) {
    this.#shown = shown;
  }

  async try(appPath: string, text: string): Promise<ChangeIssue[]> {
    const { renames, copies, deletions, writes, edits } = readFileTags(appPath, text);
    const leaving = [...deletions, ...renames.map(({ from }) => from)];
    this.#renames.push(...renames);
    for (const copy of copies)
      for (const path of placesOfCopy(copy)) this.#copies.set(path, copy.from);
    const unfit: (Unfit & { tag: FileTag })[] = [];
    for (const { path, content } of writes) {
      const presentPath = this.#presentPath(path);
      const file = await locateFile(appPath, presentPath).catch(() => null);
      const realPath = file?.relativePath ?? "";
      const present =
        this.#texts.get(presentPath) ??
        (file && (await findTextForPrompt(appPath, realPath))) ??
        "";
      const written = { path: realPath, written: content, present, leaving };
      const issue =
        file &&
        ((await this.#findUnseen(appPath, realPath)) ??
          (await findObjection(appPath, written)) ??
          (present === ""
            ? this.#findNamesake(realPath, leaving)
            : this.#findLostLines(written, writes)));
      if (issue) {
        unfit.push({ ...issue, tag: { path, content, isWhole: true } });
        continue;
      }
      this.#change(path, presentPath, present, content);
    }
    for (const tag of edits) {
      if (this.#fitting.some(({ path, content }) => path === tag.path && content === tag.content))
        continue;
      const path = this.#presentPath(tag.path);
      const present = this.#texts.get(path) ?? (await this.#readCopied(appPath, tag.path));
      const edit = await prepareEdit(appPath, { ...tag, path }, present).catch(
        (error: unknown): Unfit => ({ problem: errorMessage(error) || "Unknown error" }),
      );
      if ("problem" in edit) {
        unfit.push({ ...edit, tag });
        continue;
      }
      this.#change(tag.path, path, edit.original, edit.content);
      this.#fitting.push(tag);
    }
    // An edit also quotes what is there, and none of that is new.
    this.#toCome = unfit.map(({ tag: { path, content, isWhole }, fileText }) => ({
      path,
      before: isWhole && !fileText ? "" : content,
      after: content,
    }));
    return unfit.map(({ tag, problem, fileText, realPath = tag.path }) => {
      const present = this.#texts.get(this.#presentPath(tag.path)) ?? fileText;
      return { tag, error: problem, fileText: present && maskSecrets(present, realPath) };
    });
  }

  #change(name: string, path: string, present: string, content: string): void {
    const former = this.#former.get(path) ?? present;
    this.#former.set(path, former);
    this.#texts.set(path, content);
    this.#paths.set(name, path);
  }

  /** What the app may lack, although all this fits. */
  async describeMissing(appPath: string): Promise<string> {
    const notes = [...this.#paths].map(([name, path]) => {
      const gap = this.#describeGap(path);
      return gap && `${name}: ${gap}`;
    });
    const changed = Array.from(this.#texts, ([path, after]) => {
      const before = this.#former.get(path)!;
      return { path, before, after };
    });
    const faults = await describeFaults(appPath, [...changed, ...this.#toCome]);
    return [...notes, faults].filter(Boolean).join("\n");
  }

  #describeGap(path: string): string | undefined {
    const describe = (elsewhere?: string) =>
      describeGap(path, this.#former.get(path)!, this.#texts.get(path)!, elsewhere);
    // An answer may write thousands of files, and few have a gap.
    if (describe() === undefined) return undefined;
    const others = [...this.#texts].flatMap(([other, text]) => (other === path ? [] : text));
    return describe(others.join("\n"));
  }

  /** Asks once: beside "Index.tsx", an "index.tsx" would be a page that nobody sees. */
  #findNamesake(path: string, leaving: string[]): Unfit | undefined {
    const namesake = this.#shown.findNamesake(path);
    const isOther = namesake && ![path, ...leaving].includes(namesake);
    if (!isOther || this.#asked.has(path)) return undefined;
    this.#asked.add(path);
    return {
      problem: `There is no such file, but there is ${namesake}, which would stay as it is. If you meant that one, write the tag again with its path. ${orKeep}`,
    };
  }

  /** Asks once: what is left out may be meant to go. */
  #findLostLines(
    { path, present, written, leaving }: Required<WrittenText>,
    writes: readonly { content: string }[],
  ): Unfit | undefined {
    const describe = (elsewhere?: string) =>
      describeLostLines(path, present, written, leaving, elsewhere);
    // An answer may write thousands of files, and few of them lose anything.
    if (this.#asked.has(path) || describe() === undefined) return undefined;
    const others = writes.flatMap(({ content }) => (content === written ? [] : content));
    const loss = describe(others.join("\n"));
    if (loss === undefined) return undefined;
    this.#asked.add(path);
    const problem = `${loss} Or replace only the lines that change. ${orKeep}`;
    return { problem, fileText: present };
  }

  async #findUnseen(appPath: string, path: string): Promise<Unfit | undefined> {
    if (!(await this.#shown.lacks(appPath, path))) return undefined;
    return {
      problem: replacesUnseenText,
      fileText: (await findTextForPrompt(appPath, path)) ?? "",
    };
  }

  /** The text of a file that the answer makes by a copy. */
  async #readCopied(appPath: string, path: string): Promise<string | undefined> {
    const from = this.#copies.get(path);
    if (from === undefined) return undefined;
    const source = await readCopySource(appPath, findFormerPath(from, this.#renames)).catch(
      () => null,
    );
    // The copy would show what its source hides, so it will not be made.
    if (!source || (isSecretPath(source.realPath) && !isSecretPath(path))) return undefined;
    return decodeText(source.content)?.text;
  }

  #presentPath(path: string): string {
    return findFormerPath(path, this.#renames);
  }
}

const orKeep = "If it is right as it was, answer only with the word: complete.";

const replacesUnseenText =
  "This replaces all of a file that you had not seen. Change only the lines that have to change, or write the file with all that is to stay, if it has no [redacted] values.";

interface Unfit {
  problem: string;
  fileText?: string;
  /** Relative to the app, without links. */
  realPath?: string;
}

/**
 * The file's new text, or why the tag does not fit it. Throws for an unsafe path. `text` is what the
 * file will hold by then, if that is not what it holds now.
 */
export async function prepareEdit(
  appPath: string,
  { path, content: blocks }: FileTag,
  text?: string,
): Promise<(ProjectEntry & { content: string; original: string }) | Unfit> {
  const file = await locateFile(appPath, path);
  const original = text ?? (await readProjectText(appPath, file.relativePath));
  if (original === null) return { problem: `Search-replace target file does not exist: ${path}` };
  const edited = editShownText(file.relativePath, original, (shown) =>
    applySearchReplaceBlocks(shown, blocks),
  );
  if (edited.success) return { ...file, content: edited.content, original };
  // The file's text stays out of the log, which bug reports carry: it may hold secrets.
  logger.warn(`Failed to apply search-replace to ${path}: ${edited.error.split("\n")[0]}`);
  const problem = `Unable to apply search-replace to file because: ${edited.error}`;
  return { problem, fileText: original, realPath: file.relativePath };
}
