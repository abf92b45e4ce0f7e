import type { Shell } from "#host/desktop/types.ts";

/** A desktop without a browser: it records what the host asks of it. */
export class TestDesktop {
  /** The links and paths that were handed to the operating system. */
  readonly opened: string[] = [];
  /** The texts of the message and error boxes that were shown. */
  readonly boxes: string[] = [];
  /** What the user picks in a file dialog; null closes it. */
  chosenPaths: string[] | null = null;
  /** The index of the button that the user presses in a message box. */
  chosenButton = 0;

  readonly #provided: Partial<Shell> = {
    windows: () => [],
    processes: async () => [],
    browserVersion: async () => "Browser/140",
    on: () => () => {},
    openExternal: async (url) => void this.opened.push(url),
    showInFolder: async (path) => void this.opened.push(path),
    openPath: async (path) => {
      this.opened.push(path);
      return "";
    },
    session: { clearOrigin: async () => {}, fetch },
    dialogs: {
      open: async () => this.chosenPaths,
      error: async (_title, text) => void this.boxes.push(text),
      message: async (_window, { message }) => {
        this.boxes.push(message);
        return this.chosenButton;
      },
    },
  };

  /** Adds a real part of the desktop. */
  provide(parts: Partial<Shell>): void {
    Object.assign(this.#provided, parts);
  }

  readonly shell = new Proxy(this.#provided, {
    get(provided, name: keyof Shell) {
      if (name in provided) return provided[name];
      throw new Error(`The test desktop has no "${name}".`);
    },
  }) as Shell;
}
