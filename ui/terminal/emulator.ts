import { Base64, ClipboardAddon } from "@xterm/addon-clipboard";
import { FitAddon } from "@xterm/addon-fit";
import { SearchAddon } from "@xterm/addon-search";
import { Unicode11Addon } from "@xterm/addon-unicode11";
import { WebLinksAddon } from "@xterm/addon-web-links";
import { type ITheme, Terminal } from "@xterm/xterm";
import "@xterm/xterm/css/xterm.css";
import { truncateCodePoints } from "#bridge/shared/app-names.ts";
import { scrollbackLines } from "#bridge/shared/terminal-scrollback.ts";
import { showInfo } from "#ui/base/toasts/toasts.tsx";
import { phrase } from "#ui/base/translations/translator.ts";
import { openExternalUrl } from "#ui/shared/open-external-url.ts";
import { revealHidden } from "#ui/shared/user-input/consent-preview.ts";
import { Backlog } from "./backlog.ts";
import type { TerminalSize } from "./connection.ts";
import { readToken, searchDecorations } from "./theme.ts";

/** The largest that the host accepts. */
const maxSize: TerminalSize = { cols: 500, rows: 200 };

/**
 * When output comes faster than it can be shown, only the newest waits, about as much as the
 * scrollback holds. So the prompt is back soon after Ctrl+C.
 */
const backlogLimits = { lines: scrollbackLines + maxSize.rows, length: 2 * 1024 * 1024 };
const usualPace = { pieceLength: 8 * 1024, pauseMs: 0 };
/** A flood brings more than this between two pieces, which then only show that it goes on. */
const floodLength = 64 * 1024;
const floodPace = { pieceLength: 4 * 1024, pauseMs: 100 };

const longestShownCopy = 100;

const copy = (text: string) => navigator.clipboard.writeText(text).catch(console.warn);

/**
 * A text from a page may hold the mark that ends what is pasted, or Ctrl+C, which makes a shell forget that it is
 * pasted. What follows would run by itself.
 */
const controls = /(?![\t\r\n])\p{Cc}/gu;

/** The terminal emulator with its add-ons, in one element of the page. */
export class Emulator {
  readonly #terminal: Terminal;
  readonly #fit = new FitAddon();
  readonly #search = new SearchAddon({ highlightLimit: 1_000 });
  readonly #backlog = new Backlog(backlogLimits);
  #lengthSinceLastPiece = 0;
  #isWriting = false;
  #isSearching = false;
  #onReplayed: (() => void) | undefined;
  #isKeyDown = false;
  readonly #askToRun: (lines: string) => void;

  /** `askToRun` gets pasted lines that would run at once, and passes them to `pasteLines` if the user agrees. */
  constructor(
    element: HTMLElement,
    onInput: (text: string) => void,
    askToRun: (lines: string) => void,
  ) {
    this.#askToRun = askToRun;
    const openLink = (_event: MouseEvent, url: string) => openExternalUrl(url);
    const terminal = new Terminal({
      fontFamily: readToken("--font-mono") || "monospace",
      cursorBlink: true,
      screenReaderMode: true,
      scrollback: scrollbackLines,
      tabStopWidth: 8,
      // White on the light theme, and black on the dark one, would be invisible.
      minimumContrastRatio: 3,
      allowProposedApi: true,
      linkHandler: {
        activate: openLink,
        // The text of a link may be the address of another site.
        hover: (_event, url) => void (element.title = url),
        leave: () => void (element.title = ""),
      },
    });
    // A program may set the clipboard, but not read it.
    const clipboard = {
      readText: () => "",
      writeText: (_: unknown, text: string) => this.#copyForProgram(text),
    };
    const addons = [
      this.#fit,
      this.#search,
      new WebLinksAddon(openLink),
      new ClipboardAddon(new Base64(), clipboard),
      new Unicode11Addon(),
    ];
    for (const addon of addons) terminal.loadAddon(addon);
    terminal.unicode.activeVersion = "11";
    terminal.open(element);
    terminal.onData(onInput);
    const onPaste = (event: ClipboardEvent) => {
      event.preventDefault();
      event.stopPropagation();
      this.paste(event.clipboardData?.getData("text/plain") ?? "");
    };
    element.addEventListener("paste", onPaste, { capture: true });
    this.#sendTextWithoutKeys(terminal.textarea);
    terminal.onSelectionChange(() => {
      // A search selects its match, which must not replace what the user has copied.
      if (!this.#isSearching) this.copySelection();
    });
    this.#terminal = terminal;
  }

  get size(): TerminalSize {
    return { cols: this.#terminal.cols, rows: this.#terminal.rows };
  }

  get isReplaying(): boolean {
    return this.#onReplayed !== undefined;
  }

  get hasFullScreenProgram(): boolean {
    return this.#terminal.buffer.active.type === "alternate";
  }

  setLook(look: { theme: ITheme; fontSize: number }): void {
    this.#terminal.options = look;
  }

  /** Shows output from before in the size for which it was written. Don't fit until `onDone`. */
  replay(text: string, { cols, rows }: TerminalSize, onDone: () => void): void {
    this.#terminal.resize(cols, rows);
    this.#onReplayed = onDone;
    this.write(text);
  }

  write(text: string): void {
    this.#backlog.add(text);
    this.#lengthSinceLastPiece += text.length;
    if (!this.#isWriting) this.#writeBacklog();
  }

  /** Fills the element, if that has a size. */
  fit(): void {
    const { cols = 0, rows = 0 } = this.#fit.proposeDimensions() ?? {};
    if (cols > 0 && rows > 0)
      this.#terminal.resize(Math.min(cols, maxSize.cols), Math.min(rows, maxSize.rows));
  }

  find(text: string, how: "as-typed" | "next" | "previous"): void {
    this.#isSearching = true;
    const options = { decorations: searchDecorations, incremental: how === "as-typed" };
    if (how === "previous") this.#search.findPrevious(text, options);
    else this.#search.findNext(text, options);
  }

  endSearch(): void {
    this.#isSearching = false;
    this.#search.clearDecorations();
    this.focus();
  }

  copySelection(): void {
    const selection = this.#terminal.getSelection();
    if (selection) void copy(selection);
  }

  /**
   * Marked as pasted for a shell that asks for it, so that its lines don't run by themselves. Those of Windows and old
   * ones don't, and a page can put more into the clipboard than it shows.
   */
  paste(text: string): void {
    const plain = text.replaceAll(controls, "");
    const lines = plain.replace(/[\r\n]+$/, "");
    if (this.#terminal.modes.bracketedPasteMode) this.pasteLines(plain);
    else if (/[\r\n]/.test(lines)) this.#askToRun(plain);
    else this.pasteLines(lines);
  }

  pasteLines(text: string): void {
    if (text) this.#terminal.paste(text);
  }

  clear(): void {
    this.#terminal.clear();
  }

  /** Also leaves the modes that a killed program has switched on. */
  reset(): void {
    this.#backlog.clear();
    this.#terminal.reset();
  }

  focus(): void {
    this.#terminal.focus();
  }

  dispose(): void {
    this.#backlog.clear();
    this.#terminal.dispose();
  }

  /**
   * A file that is only printed can do it, too, and the user would paste somebody else's account. Output from
   * before must not replace what he has copied since.
   */
  async #copyForProgram(text: string): Promise<void> {
    if (this.isReplaying) return;
    const shown = revealHidden(truncateCodePoints(text, longestShownCopy));
    showInfo(phrase("chat:terminal.programCopied", { text: shown }), { id: "program-copied" });
    await copy(text);
  }

  #writeBacklog(): void {
    const { pieceLength, pauseMs } =
      this.#lengthSinceLastPiece > floodLength ? floodPace : usualPace;
    this.#lengthSinceLastPiece = 0;
    const piece = this.#backlog.take(pieceLength);
    this.#isWriting = piece !== "";
    if (!this.#isWriting) {
      const onReplayed = this.#onReplayed;
      this.#onReplayed = undefined;
      onReplayed?.();
      return;
    }
    this.#terminal.write(piece, () => {
      // Without a pause, rendering would keep the page from reading the host's other messages.
      if (piece.length < pieceLength) this.#writeBacklog();
      else setTimeout(() => this.#writeBacklog(), pauseMs);
    });
  }

  /**
   * The emulator takes text from keys. For screen readers it leaves alone what the browser puts into
   * its field, but an emoji picker or dictation does only that.
   */
  #sendTextWithoutKeys(field: HTMLTextAreaElement | undefined): void {
    field?.addEventListener("keydown", () => (this.#isKeyDown = true));
    field?.addEventListener("keyup", () => (this.#isKeyDown = false));
    field?.addEventListener("blur", () => (this.#isKeyDown = false));
    field?.addEventListener("input", ({ inputType, data }) => {
      if (inputType === "insertText" && data && !this.#isKeyDown) this.#terminal.input(data);
    });
  }
}
