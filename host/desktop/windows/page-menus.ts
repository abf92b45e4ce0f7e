/*
 * Carries a context menu from the user's request to the chosen command. A request remembers its
 * frame and is passed on; the items shown later are drawn in that frame, and the number of a
 * choice leads back to its item. Without an earlier request, nothing is drawn.
 */
import type { PageNotice } from "#bridge/bridge-script/settings.ts";
import type { ContextMenuRequest, MenuItem, MenuRole } from "../types.ts";
import type { BridgeContext } from "./bridge-world.ts";
import { menuRows } from "./popup-menu.ts";

type MenuWish = Extract<PageNotice, { type: "context-menu" }>;

export interface PageMenusOptions {
  onRequest(request: ContextMenuRequest): void;
  runRole(role: MenuRole): void;
  /** Returns null for a word that is spelled right. */
  suggestSpelling(word: string): Promise<string[] | null>;
}

/** The context menus of one page, rendered in the frame where the user asked for them. */
export class PageMenus {
  readonly #options: PageMenusOptions;
  #frame: BridgeContext | null = null;
  #choices: MenuItem[] = [];

  constructor(options: PageMenusOptions) {
    this.#options = options;
  }

  async request({ editable, selection, word }: MenuWish, frame: BridgeContext): Promise<void> {
    const suggestions = word ? await this.#options.suggestSpelling(word) : null;
    // Set only after the wait for suggestions, so the frame changes together with the request
    // announced next.
    this.#frame = frame;
    this.#options.onRequest({
      editable,
      selection,
      ...(word && suggestions && { misspelled: word }),
      suggestions: suggestions ?? [],
      replaceMisspelling: (replacement) => void frame.call("replaceWord", replacement),
    });
  }

  async show(items: MenuItem[]): Promise<void> {
    const { rows, choices } = menuRows(items);
    this.#choices = choices;
    await this.#frame?.call("showMenu", rows);
  }

  choose(id: number): void {
    // An index into the latest menu's choices; one out of range does nothing.
    const item = this.#choices[id];
    if (item?.role) this.#options.runRole(item.role);
    item?.click?.();
  }
}
