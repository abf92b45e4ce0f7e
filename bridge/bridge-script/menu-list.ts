/// <reference lib="dom" />
import type { MenuRow } from "./settings.ts";

/**
 * A row that can be chosen or opened. Separators and disabled rows never become one, so the arrow
 * keys skip them.
 */
interface Entry {
  row: Exclude<MenuRow, { type: "separator" }>;
  element: HTMLElement;
}

/** The rows of one menu; a submenu is a list of its own beside its row. */
export class MenuList {
  readonly element = create("div", "menu", "menu");
  readonly #choose: (id: number) => void;
  readonly #entries: Entry[];
  #active: Entry | null = null;
  #submenu: MenuList | null = null;

  constructor(rows: MenuRow[], choose: (id: number) => void) {
    this.#choose = choose;
    this.#entries = rows.flatMap((row) => this.#addRow(row));
  }

  /**
   * Keys go down to the innermost open submenu. ArrowLeft stays here instead: activating the
   * active row again removes its submenu and keeps the row highlighted.
   */
  press(key: string): void {
    if (this.#submenu && key !== "ArrowLeft") this.#submenu.press(key);
    else if (key === "ArrowDown") this.#step(1);
    else if (key === "ArrowUp") this.#step(-1);
    else if (key === "ArrowLeft") this.#activate(this.#active);
    else if (key === "Enter" || key === "ArrowRight") this.#open(this.#active, key === "Enter");
  }

  #addRow(row: MenuRow): Entry[] {
    if (row.type === "separator") {
      this.element.append(create("hr"));
      return [];
    }
    // A submenu without rows counts as disabled, since it would open an empty box.
    const isEnabled = row.type === "submenu" ? row.rows.length > 0 : row.enabled;
    const element = create("div", "row", "menuitem");
    element.append(row.label, hint(row));
    element.ariaDisabled = String(!isEnabled);
    this.element.append(element);
    if (!isEnabled) {
      element.addEventListener("mouseenter", () => this.#activate(null));
      // Otherwise the click would reach the menu's host, which closes the menu on it.
      element.addEventListener("click", (event) => event.stopPropagation());
      return [];
    }
    const entry = { row, element };
    element.addEventListener("mouseenter", () => {
      this.#activate(entry);
      this.#open(entry, false);
    });
    element.addEventListener("click", (event) => {
      // A submenu lies inside its row's element, so a click in it would go on to the parent row,
      // and then to the host.
      event.stopPropagation();
      this.#open(entry, true);
    });
    return [entry];
  }

  #step(by: 1 | -1): void {
    const { length } = this.#entries;
    // With nothing active, Down starts from -1 and Up from `length`. Of 3 entries, Down from the
    // last gives 3 % 3 = 0, and Up from the first gives -1, which `at` reads as the last. Without
    // entries the remainder is NaN, `at` finds nothing, and null is activated.
    const from = this.#active ? this.#entries.indexOf(this.#active) : by > 0 ? -1 : length;
    this.#activate(this.#entries.at((from + by) % length) ?? null);
  }

  #activate(entry: Entry | null): void {
    this.#submenu?.element.remove();
    this.#submenu = null;
    this.#active?.element.classList.remove("active");
    this.#active = entry;
    entry?.element.classList.add("active");
  }

  /** Opens the entry's submenu, or else takes the entry itself where `mayChoose`. */
  #open(entry: Entry | null, mayChoose: boolean): void {
    if (entry?.row.type === "submenu" && !this.#submenu) {
      // It gets the same callback, so a choice at any depth reaches whoever made the first list.
      this.#submenu = new MenuList(entry.row.rows, this.#choose);
      entry.element.append(this.#submenu.element);
      // Must follow the append: outside the document its rectangle would be all zeros.
      keepInside(this.#submenu.element);
    } else if (entry?.row.type === "item" && mayChoose) {
      this.#choose(entry.row.id);
    }
  }
}

/** A submenu opens to the left, or further up, where the window ends. */
function keepInside(submenu: HTMLElement): void {
  const { right, bottom } = submenu.getBoundingClientRect();
  submenu.classList.toggle("to-left", right > innerWidth);
  submenu.classList.toggle("upwards", bottom > innerHeight);
}

function hint(row: Entry["row"]): HTMLElement {
  const element = create("span", "hint");
  element.textContent = row.type === "submenu" ? "›" : (row.keys ?? "");
  return element;
}

function create(tag: string, className = "", role: string | null = null): HTMLElement {
  const element = document.createElement(tag);
  element.className = className;
  element.role = role;
  return element;
}
