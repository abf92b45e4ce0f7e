import { hashText } from "#bridge/shared/chat-turns/streaming-patch.ts";
import { onPanelMessages, postToPanel } from "../panel.ts";
import { changeKept, type Entries, periodOf, readStorage } from "./kept-entries.ts";
import { loadAndGoOn } from "./typed-fields.ts";

/** Goes with the frame, so no later page takes a look for the present app. */
const mark = / look:(\d+)$/;
const formerNames = "morvint-names-before-look";
/** Marks of what stood there before the user first did something: lists with photos leave no room for a copy. */
const seenName = "morvint-seen-in-look";
/** What he has entered, as the older version has left it: as it ends, newer code may bring that into another form. */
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

function readAdded(): string[] {
  const names = JSON.parse(sessionStorage.getItem(formerNames)!) as string[];
  return Object.keys(sessionStorage).filter((one) => !names.includes(one));
}

const markOf = (name: string) => hashText(sessionStorage.getItem(name)!).hash;

/** What the user has changed, or nothing if he has only looked. */
function readEntered(): Entries | undefined {
  const [left, seen] = [leftName, seenName].map((name) => sessionStorage.getItem(name));
  if (left) return JSON.parse(left) as Entries;
  if (!seen) return undefined;
  const marks = JSON.parse(seen) as Record<string, number>;
  const own = [formerNames, seenName, enteredName];
  const changed = readAdded().filter((name) => !own.includes(name) && markOf(name) !== marks[name]);
  return Object.fromEntries(changed.map((name) => [name, sessionStorage.getItem(name)!]));
}

function endLook(): void {
  window.name = window.name.replace(mark, "");
  if (sessionStorage.getItem(formerNames) === null) return;
  const added = readAdded();
  const forget = () => [...added, enteredName].forEach((name) => sessionStorage.removeItem(name));
  // This page may be replaced before the browser has kept them.
  void keepEntered(readStorage()).then(forget);
}

/** Some go on with their work there. It would be nowhere else, so they are told of it as of other entries that are gone. */
async function keepEntered(present: Entries): Promise<void> {
  const entries = readEntered();
  if (!entries) return;
  await changeKept(async (kept, copies) => {
    const period = periodOf(kept, 0);
    const former = Number(sessionStorage.getItem(enteredName));
    kept.lost = kept.lost.filter(({ copy }) => copy !== former);
    period.copies = period.copies.filter((copy) => copy !== former);
    const names = Object.keys(entries);
    if (names.length === 0) return;
    const copy = await copies.add(period, { ...present, ...entries });
    kept.lost.push(...names.map((name) => ({ copy, name })));
    sessionStorage.setItem(enteredName, `${copy}`);
  });
}

/** To be called before other code runs in the page than that with which the user has last done something. */
export function keepLeft(): void {
  const entries = mark.test(window.name) && readEntered();
  if (!entries) return;
  try {
    sessionStorage.setItem(leftName, JSON.stringify(entries));
  } catch {
    // There is no room for a second list with photos.
  }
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
        if (sessionStorage.getItem(seenName) === null) {
          const marks = readAdded().map((name) => [name, markOf(name)]);
          sessionStorage.setItem(seenName, JSON.stringify(Object.fromEntries(marks)));
        }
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
