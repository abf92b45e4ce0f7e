import { formatFiles, type ShownFile } from "./extract-codebase.ts";

/** What a chat's requests hold of its app's files. */
interface SentFiles {
  files: Map<string, string>;
  /** The prompt with which these files were sent. */
  since: number;
  /** By the prompt that tells of them. A file that is gone has no content. */
  changes: Map<number, Map<string, string | undefined>>;
}

export interface SentCodebase {
  codebase: string;
  /** What the prompts of these ids tell of files that have changed. */
  changes: Map<number, string>;
}

interface TurnPrompts {
  /** The prompts that the request holds, in their order. */
  ids: readonly number[];
  own: number;
  /** How many characters a codebase may take. */
  room: number;
}

const maxChats = 20;
/** Texts that later changes replace cost tokens too. */
const outdatedLimit = { share: 0.25, characters: 40_000 };

const sentByChat = new Map<string, SentFiles>();

/**
 * The codebase as the chat's first request has sent it, and for each later prompt the files that had
 * changed by then. So a request repeats the one before it, and providers serve that from their cache.
 * Their caches last for minutes, so nothing is stored. `key` stands for the chat and its choice of files.
 */
export function continueCodebase(
  key: string,
  files: readonly ShownFile[],
  { ids, own, room }: TurnPrompts,
): SentCodebase {
  const now = new Map(files.map(({ path, content }) => [path, content]));
  const sent = continueSent(sentByChat.get(key), now, { ids, own }) ?? {
    files: now,
    since: own,
    changes: new Map(),
  };
  sentByChat.delete(key);
  sentByChat.set(key, sent);
  if (sentByChat.size > maxChats) sentByChat.delete(sentByChat.keys().next().value!);
  const changes = new Map(
    Array.from(sent.changes, ([id, changed]) => [id, describeChanges(changed, room)]),
  );
  const first = ids.find((id) => id >= sent.since);
  if (first !== undefined && first !== ids[0])
    changes.set(first, [holdsChanges, changes.get(first)].filter(Boolean).join("\n\n"));
  return { codebase: formatFiles(listFiles(sent.files), room), changes };
}

/** Without this a model would apply the changes of earlier answers to it a second time. */
const holdsChanges =
  "My codebase, as it stands above, already holds every change that was made before this message.";

/** Nothing when too much of it would be outdated. */
function continueSent(
  before: SentFiles | undefined,
  now: Map<string, string>,
  { ids, own }: Pick<TurnPrompts, "ids" | "own">,
): SentFiles | undefined {
  if (!before) return undefined;
  // An undone prompt, or one that is no longer sent, has told nothing.
  const changes = new Map([...before.changes].filter(([id]) => id !== own && ids.includes(id)));
  const texts = [before.files, ...changes.values()];
  const known = new Map(texts.flatMap((one) => [...one]));
  const changed = new Map(
    [...new Set([...known.keys(), ...now.keys()])]
      .filter((path) => known.get(path) !== now.get(path))
      .map((path) => [path, now.get(path)]),
  );
  if (changed.size > 0) changes.set(own, changed);

  const length = lengthOf(now);
  const outdated = [...texts, changed].reduce((sum, one) => sum + lengthOf(one), 0) - length;
  const limit = Math.min(length * outdatedLimit.share, outdatedLimit.characters);
  return outdated > limit ? undefined : { ...before, changes };
}

const lengthOf = (files: Map<string, string | undefined>) =>
  [...files.values()].reduce((sum, content = "") => sum + content.length, 0);

const listFiles = (files: Map<string, string | undefined>) =>
  Array.from(files, ([path, content]) => ({ path, content })).filter(
    (file): file is ShownFile => file.content !== undefined,
  );

function describeChanges(changed: Map<string, string | undefined>, room: number): string {
  const gone = [...changed].filter(([, content]) => content === undefined).map(([path]) => path);
  const files = listFiles(changed);
  return [
    files.length > 0 &&
      `These files of my codebase have changed since then, or were left out above. This is what they hold now:\n\n${formatFiles(files, room).trim()}`,
    gone.length > 0 && `These files are gone: ${gone.join(", ")}`,
  ]
    .filter(Boolean)
    .join("\n\n");
}
