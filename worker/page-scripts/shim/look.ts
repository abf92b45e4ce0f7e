import { onPanelMessages, postToPanel } from "../panel.ts";
import { changeKept, type Entries, periodOf, readStorage } from "./kept-entries.ts";
import { loadAndGoOn } from "./typed-fields.ts";

/** Goes with the frame, so no later page takes a look for the present app. */
const mark = / look:(\d+)$/;
const formerNames = "morvint-names-before-look";
/** What stood there before the user first did something. */
const seenName = "morvint-seen-in-look";
/** What the older version has left: as it ends, newer code may run here and bring that into another form. */
const leftName = "morvint-left-by-look";
/** The copy of what the user has entered so far. */
const enteredName = "morvint-entered-in-look";

/** The pages of this frame show these entries from now on, until the end of the look. */
export function beginLook(entries: Entries, at: number): void {
  endLook();
  sessionStorage.setItem(formerNames, JSON.stringify(Object.keys(sessionStorage)));
  for (const [name, value] of Object.entries(entries)) sessionStorage.setItem(name, value);
  window.name += ` look:${at}`;
}

function readLook() {
  const names = JSON.parse(sessionStorage.getItem(formerNames)!) as string[];
  const added = Object.keys(sessionStorage).filter((one) => !names.includes(one));
  const all: Entries = Object.fromEntries(
    added.map((name) => [name, sessionStorage.getItem(name)!]),
  );
  const {
    [formerNames]: _,
    [enteredName]: __,
    [seenName]: seen,
    [leftName]: left,
    ...present
  } = all;
  return { added, seen, entries: left === undefined ? present : (JSON.parse(left) as Entries) };
}

function endLook(): void {
  window.name = window.name.replace(mark, "");
  if (sessionStorage.getItem(formerNames) === null) return;
  const { added } = readLook();
  const forget = () => [...added, enteredName].forEach((name) => sessionStorage.removeItem(name));
  // This page may be replaced before the browser has kept them.
  void keepEntered(readStorage()).then(forget);
}

/** Some go on with their work there. It would be nowhere else, so they are told of it as of other entries that are gone. */
async function keepEntered(present: Entries): Promise<void> {
  const { seen, entries } = readLook();
  if (seen === undefined) return;
  const before = JSON.parse(seen) as Entries;
  await changeKept(async (kept, copies) => {
    const period = periodOf(kept, 0);
    const former = Number(sessionStorage.getItem(enteredName));
    kept.lost = kept.lost.filter(({ copy }) => copy !== former);
    period.copies = period.copies.filter((copy) => copy !== former);
    const entered = Object.entries(entries).filter(([name, value]) => value !== before[name]);
    if (entered.length === 0) return;
    const copy = await copies.add(period, { ...present, ...Object.fromEntries(entered) });
    kept.lost.push(...entered.map(([name]) => ({ copy, name })));
    sessionStorage.setItem(enteredName, `${copy}`);
  });
}

function keepAs(name: string): void {
  const { [formerNames]: _, [seenName]: __, ...entries } = readStorage();
  try {
    sessionStorage.setItem(name, JSON.stringify(entries));
  } catch {
    // There is no room for lists with photos.
  }
}

/** To be called before other code runs in the page than that with which the user has last done something. */
export function keepLeft(): void {
  const isLeft = sessionStorage.getItem(leftName) !== null;
  if (mark.test(window.name) && sessionStorage.getItem(seenName) !== null && !isLeft)
    keepAs(leftName);
}

/**
 * An older version that the user only looks at may not know his entries in their present form, and would save over them. So
 * its code gets the storage of the session in place of the browser's. Returns false for any other page.
 */
export function goOnLooking(): boolean {
  const [, at] = mark.exec(window.name) ?? [];
  if (at === undefined) {
    endLook();
    return false;
  }
  const own = localStorage;
  Object.defineProperty(window, "localStorage", { get: () => sessionStorage });
  keepLeft();
  let timer: ReturnType<typeof setTimeout> | undefined;
  for (const type of ["pointerdown", "keydown"])
    window.addEventListener(
      type,
      ({ isTrusted }) => {
        if (!isTrusted) return;
        sessionStorage.removeItem(leftName);
        if (sessionStorage.getItem(seenName) === null) keepAs(seenName);
        // The storage of the session ends with the program.
        clearTimeout(timer);
        timer = setTimeout(() => void keepEntered(readStorage(own)), 1_000);
      },
      true,
    );
  onPanelMessages({
    "morvint-code-went-back"(codeReturn) {
      // A restore of this version has its time.
      if (codeReturn.isLook && `${codeReturn.at}` === at) return;
      window.name = window.name.replace(mark, "");
      // The next page is told, too, and finds what the user has entered.
      loadAndGoOn();
    },
    "morvint-list-copies": () => postToPanel({ type: "morvint-page-has-copies", copies: [] }),
  });
  return true;
}
