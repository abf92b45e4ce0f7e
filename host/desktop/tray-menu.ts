/*
 * Answers a panel's D-Bus calls about a menu from one array of items. `set` swaps the array,
 * raises the revision and emits a signal; the panel then asks through `answer`, which picks a
 * handler by member name. An entry's id is its position plus one, so ids hold only until the next
 * `set`.
 */
import type { BusService, BusSignal, BusValue } from "./session-bus.ts";
import type { MenuItem } from "./types.ts";

export const menuPath = "/Menu";
const menuInterface = "com.canonical.dbusmenu";

/** A menu that the desktop's panel renders: it asks for the entries and tells which one was chosen. */
export class TrayMenu {
  readonly #emit: (signal: BusSignal) => void;
  #items: MenuItem[] = [];
  #revision = 1;

  constructor(emit: (signal: BusSignal) => void) {
    this.#emit = emit;
  }

  set(items: MenuItem[]): void {
    this.#items = items;
    // Goes up before the signal, which carries it as `GetLayout` does: the first `set` announces
    // 2.
    this.#revision++;
    this.#emit({
      path: menuPath,
      interface: menuInterface,
      member: "LayoutUpdated",
      signature: "ui",
      body: [this.#revision, 0],
    });
  }

  readonly answer: BusService = (call) =>
    call.interface === menuInterface
      ? (this.#methods[call.member]?.(...(call.body ?? [])) ?? null)
      : null;

  // Entry 0 is the menu itself; the others count from 1.
  readonly #methods: Record<string, (...args: BusValue[]) => ReturnType<BusService>> = {
    GetLayout: () => {
      const entries = this.#items.map((item, index): BusValue => {
        return ["(ia{sv}av)", [index + 1, propertiesOf(item), []]];
      });
      const root = [0, [["children-display", ["s", "submenu"]]], entries];
      return ["u(ia{sv}av)", [this.#revision, root]];
    },
    GetGroupProperties: (ids) => {
      // Drops ids without an item, also 0, the menu itself: of [0, 3, 4] three items leave [3].
      const known = (ids as number[]).filter((id) => this.#items[id - 1]);
      return ["a(ia{sv})", [known.map((id) => [id, propertiesOf(this.#items[id - 1]!)])]];
    },
    Event: (id, event) => {
      // Id 3 runs the `click` of the item at index 2. Other events, unknown ids and items without
      // `click` get the same empty reply.
      if (event === "clicked") this.#items[(id as number) - 1]?.click?.();
      return ["", []];
    },
    EventGroup: (events) => {
      for (const event of events as BusValue[][]) this.#methods.Event?.(...event);
      return ["ai", [[]]];
    },
    AboutToShow: () => ["b", [false]],
  };
}

function propertiesOf({ type, label = "", enabled = true }: MenuItem): BusValue {
  if (type === "separator") return [["type", ["s", "separator"]]];
  return [
    // A single underscore would mark the key of the entry.
    ["label", ["s", label.replaceAll("_", "__")]],
    ["enabled", ["b", enabled]],
  ];
}
