import { Base64, ClipboardAddon } from "@xterm/addon-clipboard";
import { FitAddon } from "@xterm/addon-fit";
import { SearchAddon } from "@xterm/addon-search";
import { Unicode11Addon } from "@xterm/addon-unicode11";
import { WebLinksAddon } from "@xterm/addon-web-links";
import { type ITheme, Terminal } from "@xterm/xterm";
import "@xterm/xterm/css/xterm.css";
import { lastLines, scrollbackLines } from "#bridge/shared/terminal-scrollback.ts";
import { openExternalUrl } from "#ui/shared/open-external-url.ts";
import type { TerminalSize } from "./connection.ts";
import { readToken, searchDecorations } from "./theme.ts";

/**
 * Of output that comes faster than it can be shown, only the newest waits: no more than this, and
 * no more lines than the scrollback holds. So the prompt is back soon after Ctrl+C.
 */
const maxBacklog = 2 * 1024 * 1024;
const pieceLength = 32 * 1024;
const piecePauseMs = 10;
/** While output is being skipped, each piece only shows that the flood goes on. */
const floodPauseMs = 100;

/** The largest that the host accepts. */
const maxSize: TerminalSize = { cols: 500, rows: 200 };

const copy = (text: string) => navigator.clipboard.writeText(text).catch(console.warn);

/** The terminal emulator with its add-ons, in one element of the page. */
export class Emulator {
  readonly #terminal: Terminal;
  readonly #fit = new FitAddon();
  readonly #search = new SearchAddon({ highlightLimit: 1_000 });
  #backlog = "";
  #isWriting = false;
  #isSearching = false;

  constructor(element: HTMLElement, onInput: (text: string) => void) {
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
      linkHandler: { activate: openLink },
    });
    // A program may set the clipboard, but not read it.
    const clipboard = { readText: () => "", writeText: (_: unknown, text: string) => copy(text) };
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
    terminal.onSelectionChange(() => {
      // A search selects its match, which must not replace what the user has copied.
      if (!this.#isSearching) this.copySelection();
    });
    this.#terminal = terminal;
  }

  get size(): TerminalSize {
    return { cols: this.#terminal.cols, rows: this.#terminal.rows };
  }

  setLook(look: { theme: ITheme; fontSize: number }): void {
    this.#terminal.options = look;
  }

  write(text: string): void {
    this.#backlog += text;
    if (this.#backlog.length > maxBacklog) this.#backlog = this.#backlog.slice(-maxBacklog / 2);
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

  /** Marked as pasted for a shell that asks for it, so that its lines don't run by themselves. */
  paste(text: string): void {
    if (text) this.#terminal.paste(text);
  }

  clear(): void {
    this.#terminal.clear();
  }

  /** Also leaves the modes that a killed program has switched on. */
  reset(): void {
    this.#backlog = "";
    this.#terminal.reset();
  }

  focus(): void {
    this.#terminal.focus();
  }

  dispose(): void {
    this.#backlog = "";
    this.#terminal.dispose();
  }

  #writeBacklog(): void {
    const newest = lastLines(this.#backlog, scrollbackLines + maxSize.rows);
    const isFlooded = newest.length < this.#backlog.length || newest.length >= maxBacklog / 2;
    const piece = newest.slice(0, pieceLength);
    this.#backlog = newest.slice(piece.length);
    this.#isWriting = piece !== "";
    if (!this.#isWriting) return;
    this.#terminal.write(piece, () => {
      // Without a pause, rendering would keep the page from reading the host's other messages.
      if (piece.length < pieceLength) this.#writeBacklog();
      else setTimeout(() => this.#writeBacklog(), isFlooded ? floodPauseMs : piecePauseMs);
    });
  }
}
