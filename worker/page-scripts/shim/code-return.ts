import type { CodeReturn } from "#bridge/shared/preview-page/messages.ts";
import { hashText } from "#bridge/shared/chat-turns/streaming-patch.ts";
import {
  type Change,
  type Copies,
  type Entries,
  type Former,
  type Kept,
  periodOf,
  readStorage,
} from "./kept-entries.ts";
import {
  bringStoresBack,
  hasFiles,
  readReplacedStores,
  readStoredLists,
  whenStored,
} from "./kept-stores.ts";
import { countLost, hasEntries, hasParts, isEmpty, isGone, lacks } from "./stored-entries.ts";

export interface Returned {
  /** All that is to stand there. Code that has begun with something else may have moved that from one list into another. */
  entries?: Entries;
  /** Whether the page has to begin anew all the same. */
  isNew?: boolean;
}

/** The period in which the code has returned, and the one that has begun with what this code had left. */
export async function findReturn(kept: Kept, copies: Copies, codeReturn: CodeReturn) {
  const { periods } = kept;
  const { since, isRedo, brings, at } = codeReturn;
  if (!periods.some((period) => period.at >= at)) await copies.add(periodOf(kept, at));
  const now = periods.findIndex((period) => period.at >= at);
  // Any version may follow any other, and answers may have changed it since it was there again.
  const isEndOfVersion = (n: number) =>
    brings !== undefined &&
    [periods[n]!.codeReturn?.leaves, periods[n - 1]?.codeReturn?.brings].includes(brings);
  // A redo takes back its undo, and the next undo that redo.
  const opposite = periods.findLastIndex(
    ({ codeReturn: other }, n) =>
      n < now && (isEndOfVersion(n) || (other?.isRedo === !isRedo && other.since === since)),
  );
  const first =
    opposite >= 0 || isRedo ? opposite : periods.findIndex((period) => period.at >= since);
  const period = periods[now]!;
  // Newer code may have changed nothing but databases.
  const left = periods[first] ?? period;
  const present = (await copies.read(period.copies[0])) ?? readStorage();
  return { period, left, present, former: (await copies.read(left.copies[0])) ?? present };
}

/** A list, or another value, as it was once and as it is now. */
interface State extends Former {
  former: unknown;
  present: unknown;
}

const listStates = (copy: number, former: Entries, present: Entries): State[] =>
  Object.keys({ ...present, ...former }).map((name) => ({
    copy,
    name,
    former: former[name],
    present: present[name],
  }));

/** Stands for a value, as "made" of a period has it. */
const markOf = (stored: unknown) =>
  hashText(
    JSON.stringify(stored ?? "", (_, value) =>
      ArrayBuffer.isView(value) ? value.byteLength : value,
    ),
  ).hash;

const listChanges = (states: State[]) =>
  states
    .filter((one) => one.former !== one.present)
    .map((one): Change => [one.name, markOf(one.former), markOf(one.present)]);

const nameOf = ({ copy, name }: Former): Former => ({ copy, name });

/**
 * Code that is there again goes on with what stands there. Only a list comes back as this code had left it that nobody but
 * newer code has changed, or of which all entries lack a field by now; and everything, once it has failed. As that newer code
 * returns, these are as it had left them. What the user may miss, he is offered.
 */
export async function followCode(
  kept: Kept,
  copies: Copies,
  codeReturn: CodeReturn,
  hasFailed = false,
): Promise<Returned> {
  const { since, leaves, brings, at } = codeReturn;
  // Of two pages that are told, the first one has done it. And two versions may have the same files.
  const isDone = kept.periods.some((one) => one.codeReturn?.at === at);
  if ((isDone && !hasFailed) || (brings !== undefined && brings === leaves)) return {};
  const { period, left, present, former } = await findReturn(kept, copies, codeReturn);
  period.codeReturn = codeReturn;
  period.others ??= kept.others;
  const isOlder = ({ copy }: Former) => copy < since;
  kept.others = [...((left !== period && left.others) || period.others.filter(isOlder))];

  // The code that is gone may have had no time to begin.
  kept.returned = kept.replaced = undefined;
  if (kept.unjudged !== period.copies[0]) await judgeCode(kept, copies, present);
  const made = kept.periods.slice(kept.periods.indexOf(left)).flatMap((one) => one.made ?? []);
  const isOfCode = ({ name, former: first, present: last }: State) => {
    const follow = (mark: number, [changed, before, after]: Change) =>
      changed === name && before === mark ? after : mark;
    const [found, now] = first === last ? [0, 0] : [markOf(first), markOf(last)];
    return found !== now && made.reduce(follow, found) === now;
  };
  // The user himself may have deleted all entries, or put them elsewhere, but not taken a field from them.
  const isOwn = (one: State) =>
    hasFailed ||
    left.back?.includes(one.name) ||
    (isGone(one.former, one.present) && (hasEntries(one.present) || isOfCode(one)));
  // A note that something was done once stays, and so does the number of a version.
  const isBack = (one: State) => isOwn(one) || (hasParts(one.former) && isOfCode(one));

  const states = listStates(left.copies[0]!, former, present);
  // This code may have begun before the page was told, with what the other one had left.
  if (!hasFailed) await whenStored();
  const begun = hasFailed ? [] : await readReplacedStores(period.at);
  const isChanged = (one: State) => markOf(one.former) !== markOf(one.present);
  const storesBegun = await bringStoresBack(begun.filter(isChanged).map(({ key }) => key));
  const stores = await readReplacedStores(left === period ? since : left.at);
  const back = states.filter(isBack);
  const storesBack = stores.filter(isBack);
  const storesLeft = await bringStoresBack(storesBack.map(({ key }) => key));
  const allBack: State[] = [...back, ...storesBack];
  period.back = allBack.filter(isOwn).map(({ name }) => name);
  period.made = [
    ...(period.made ?? []),
    ...listChanges(allBack.map((one) => ({ ...one, former: one.present, present: one.former }))),
  ];
  const changes = Object.fromEntries(back.map((one) => [one.name, former[one.name]]));
  const next = { ...present, ...changes } as Entries;
  for (const one of states) {
    const list = next[one.name];
    // The user himself may have changed a setting.
    const isMissed = hasEntries(one.former) || made.some(([name]) => name === one.name);
    if (isEmpty(list) || (hasParts(one.former) && isMissed)) kept.others.push(nameOf(one));
    if (hasParts(one.present) && !isOfCode(one))
      kept.others.push({ copy: period.copies[0]!, name: one.name });
  }
  for (const one of stores) {
    // Nobody can compare photos.
    const isMissed = hasFiles(one.former) || lacks(one.present, one.former);
    if (!storesBack.includes(one) && isMissed) kept.others.push(nameOf(one));
    if (storesBack.includes(one) && storesLeft !== undefined)
      kept.others.push({ copy: storesLeft, name: one.name });
  }

  // Newer code may have gone on with a list under another name, or in a database, where this code does not look.
  const added = states.filter((one) => !hasFailed && one.former === undefined);
  const lists = added.map(({ name }) => present[name]!);
  if (back.length > 0 && !hasFailed) lists.push(...(await readStoredLists()));
  const offered = new Set<string>();
  for (const [name, list] of Object.entries(former)) {
    if (next[name] !== list || !hasParts(list)) continue;
    // The user may have deleted some of them there.
    const enough = countLost(list, "") / (name in changes ? 1 : 2);
    for (const moved of lists.filter((one) => hasEntries(one) === hasEntries(list)))
      if (countLost(list, moved) < enough && countLost(moved, list) > 0) {
        kept.others.push({ copy: await copies.add(period, { ...next, [name]: moved }), name });
        period.back.push(name);
        offered.add(moved);
      }
  }
  for (const one of added)
    if (hasEntries(one.present) && !offered.has(present[one.name]!) && !isOfCode(one))
      kept.others.push({ copy: period.copies[0]!, name: one.name, isHidden: true });
  kept.unjudged = await copies.add(period, next);
  kept.returned = hasFailed ? undefined : codeReturn;
  return {
    entries: back.length > 0 ? next : undefined,
    isNew: (storesLeft ?? storesBegun) !== undefined,
  };
}

/** Finds what changed code has taken away by itself as it began. */
export async function judgeCode(
  kept: Kept,
  copies: Copies,
  present: Entries,
  { hasFailed = false, isUsed = false } = {},
): Promise<Returned> {
  const { unjudged, replaced, returned } = kept;
  if (unjudged === undefined) return {};
  kept.unjudged = kept.returned = undefined;
  if (!hasFailed) kept.replaced = undefined;
  const former = (await copies.read(unjudged)) ?? {};
  const begun = kept.periods.findLast((period) => period.copies.includes(unjudged));
  const states = listStates(unjudged, former, present);
  const all: State[] = [
    ...states,
    ...(await readReplacedStores(replaced ? unjudged : (begun?.at ?? 0))),
  ];
  const period = kept.periods.at(-1)!;
  // By now, a database may also lack what the user has deleted himself.
  period.made = [...(period.made ?? []), ...listChanges(isUsed ? states : all)];
  const isLost = (one: State, elsewhere: unknown) =>
    one.former !== one.present && countLost(one.former, one.present, elsewhere) > 0;
  let lost = all.filter((one) => isLost(one, present));
  // Code may have moved a list into a database.
  const stored = lost.length > 0 ? await readStoredLists() : [];
  lost = lost.filter((one) => isLost(one, [present, stored]));
  if (returned && (hasFailed || lost.length > 0)) return followCode(kept, copies, returned, true);
  kept.lost.push(...lost.map(nameOf));
  if (replaced && lost.length > 0) reportError(describeLoss(lost.map(({ name }) => name).join()));
  return {};
}

/** Begins with what the user understands, and goes on for the model. */
function describeLoss(key: string): Error {
  const error = new Error(
    `Your entries can't come back yet: the app replaces them whenever it opens. The page begins by saving another list over what the user has entered in "${key}" of the browser's storage. Let it read the list for its first state, in the form in which it is stored: useState(() => ...).`,
  );
  Error.captureStackTrace(error, Storage.prototype.setItem);
  return error;
}
