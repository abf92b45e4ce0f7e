import { AsyncLocalStorage } from "node:async_hooks";
import { preconditionError } from "#bridge/shared/errors.ts";
import { describeLongOperation, needsNotice } from "./long-operations.ts";
import { assertNotRecording } from "./recording-holds.ts";
import { noticeWaiting } from "./waiting-notices.ts";

/** What operations on an app can get into each other's way about. */
export type AppResource =
  /** The app's folder and its place; everyone who works inside it reads this. */
  | "app-path"
  /**
   * The project's files, for whoever writes some and for each git step that reads or replaces them
   * all. Hold it briefly: no installs, no network, nobody to wait for. It is claimed last of all.
   */
  | "files"
  | "repository"
  /** The running development server. */
  | "runtime"
  /** The installed packages, for whoever installs some. Whoever needs them all waits for that. */
  | "packages"
  /** What the running app is configured with: `.env.local` and its database branch. */
  | "runtime-config"
  /** What the SQL of answers changes, and an undo takes back. */
  | "database"
  /** The links to outside services. */
  | "provider"
  /** Which database the app has. A turn of a chat reads it before it begins, and waits for nothing else. */
  | "database-link"
  /** The messages of the app's chats. */
  | "chat-content"
  /** Which chats belong to the app. */
  | "chat-membership"
  | "media"
  /** Fields of the app's row that concern neither files nor the running app. */
  | "metadata"
  | "test-files";

export interface ResourceClaim {
  resource: AppResource;
  mode: "read" | "write";
}

export interface AppOperationRequest {
  appId: number;
  /** Names the operation for those who look for what an app is busy with. */
  operation: string;
  /** A bare name claims the resource for writing. */
  resources: (AppResource | ResourceClaim)[];
  /** Completes "Stop the recording session before you ..."; without it, recordings don't matter. */
  refuseWhenRecording?: string;
  /** For clean-up that a deletion asks for and waits for, before it drains the app. */
  allowDuringDeletion?: boolean;
}

export function readResourceClaim(resource: AppResource): ResourceClaim {
  return { resource, mode: "read" };
}

/** For what may change anything in an app and all that it works with, as a command or a test does. */
export const claimsOfUnknownWork: AppOperationRequest["resources"] = [
  readResourceClaim("app-path"),
  "repository",
  "provider",
  "runtime",
  "runtime-config",
  "test-files",
];

type Claims = Map<AppResource, ResourceClaim["mode"]>;

interface Entry {
  appId: number;
  operation: string;
  claims: Claims;
  /** The operations that this one is a part of: they wait for it, so it waits for none of them. */
  outer: Entry[];
  /** Runs the operation and settles its caller; never fails. */
  execute(): Promise<void>;
}

interface Deletion {
  drainWaiters: Set<() => void>;
}

interface AppState {
  active: Set<Entry>;
  queue: Entry[];
  deletion: Deletion | null;
}

/** The right to delete an app, from its last operations to the end; release it in every outcome. */
export interface AppDeletionHandle {
  /** Waits until nothing runs on the app and nothing waits. */
  drain(): Promise<void>;
  runExclusive<T>(step: () => Promise<T> | T): Promise<T>;
  release(): void;
}

export class AppDeletionInProgressError extends Error {
  readonly appId: number;

  constructor(appId: number) {
    super(`App ${appId} deletion is already in progress`);
    this.name = "AppDeletionInProgressError";
    this.appId = appId;
  }
}

/**
 * Runs the operations on each app side by side as far as they claim different things, and else in
 * the order in which they came. One operation may run others as parts of itself.
 */
export class AppOperationCoordinator {
  readonly #onWait: ((appId: number, operation: string | undefined) => void) | undefined;
  readonly #states = new Map<number, AppState>();
  /** The operations that the calling code is a part of. */
  readonly #enclosing = new AsyncLocalStorage<Entry[]>();

  /** `onWait` receives which long operation on an app others wait for now, if any. */
  constructor(onWait?: (appId: number, operation: string | undefined) => void) {
    this.#onWait = onWait;
  }

  async run<T>(request: AppOperationRequest, operation: () => Promise<T> | T): Promise<T> {
    const { appId, refuseWhenRecording } = request;
    const enclosing = this.#enclosing.getStore() ?? [];
    const outer = enclosing.filter((entry) => this.#states.get(appId)?.active.has(entry));
    const isPart = outer.length > 0;
    if (this.#states.get(appId)?.deletion && !isPart && !request.allowDuringDeletion) {
      throw preconditionError("App is temporarily unavailable");
    }
    if (refuseWhenRecording) assertNotRecording(appId, refuseWhenRecording);

    const claims = mergeClaims(request.resources);
    const filesMode = claims.get("files");
    if (filesMode && claims.size > 1) {
      claims.delete("files");
      const others = [...claims].map(([resource, mode]) => ({ resource, mode }));
      const files = [{ resource: "files" as const, mode: filesMode }];
      return this.run({ ...request, resources: others }, () =>
        this.run({ ...request, resources: files }, operation),
      );
    }
    if (outer.some((entry) => entry.claims.has("files"))) assertHeld(request, claims, outer);

    return new Promise((resolve, reject) => {
      const entry: Entry = {
        appId,
        operation: request.operation,
        claims,
        outer,
        execute: async () => {
          try {
            resolve(await this.#enclosing.run([...enclosing, entry], async () => operation()));
          } catch (error) {
            reject(error);
          }
        },
      };
      const { queue } = this.#stateOf(appId);
      // The others in the queue may wait for what this one is a part of, and be parts themselves.
      const isOther = (waiting: Entry) => outer.some((one) => !waiting.outer.includes(one));
      const firstOther = isPart ? queue.findIndex(isOther) : -1;
      queue.splice(firstOther < 0 ? queue.length : firstOther, 0, entry);
      this.#admit(appId);
    });
  }

  /**
   * Claims the files of the app on which the calling operation works, for code that knows no app.
   * Outside of an operation, as for an app that is still being made, it just runs `work`.
   */
  async claimFiles<T>(work: () => Promise<T> | T): Promise<T> {
    const caller = this.#enclosing.getStore()?.at(-1);
    if (!caller || !this.#states.get(caller.appId)?.active.has(caller)) return work();
    const { appId, operation } = caller;
    return this.run({ appId, operation, resources: ["files"] }, work);
  }

  /** Whether an operation with these claims would have to wait. */
  isBusy(appId: number, resources: AppOperationRequest["resources"]): boolean {
    const state = this.#states.get(appId);
    const claims = mergeClaims(resources);
    return state !== undefined && [...state.active, ...state.queue].some(conflictsWith(claims));
  }

  /** From now on the app takes no new operation; throws when somebody else deletes it already. */
  beginAppDeletion(appId: number): AppDeletionHandle {
    const state = this.#stateOf(appId);
    if (state.deletion) throw new AppDeletionInProgressError(appId);
    const deletion: Deletion = { drainWaiters: new Set() };
    state.deletion = deletion;
    let hasDrained = false;
    let isExclusive = false;

    const admit = () => this.#admit(appId);
    const assertOwner = () => {
      if (state.deletion !== deletion)
        throw new Error(`App ${appId} deletion ownership is no longer active`);
    };
    return {
      async drain() {
        assertOwner();
        if (!isQuiet(state)) {
          const drained = new Promise<void>((resolve) => void deletion.drainWaiters.add(resolve));
          admit();
          await drained;
          assertOwner();
        }
        hasDrained = true;
      },
      async runExclusive(step) {
        assertOwner();
        if (!hasDrained || !isQuiet(state)) {
          throw new Error(
            `App ${appId} deletion must drain admitted operations before running exclusively`,
          );
        }
        if (isExclusive)
          throw new Error(`App ${appId} deletion already has an exclusive operation in progress`);
        isExclusive = true;
        try {
          return await step();
        } finally {
          isExclusive = false;
        }
      },
      release: () => {
        if (state.deletion !== deletion) return;
        if (isExclusive)
          throw new Error(`App ${appId} deletion cannot be released during an exclusive operation`);
        state.deletion = null;
        this.#forgetIfIdle(appId, state);
      },
    };
  }

  #stateOf(appId: number): AppState {
    const state = this.#states.get(appId) ?? { active: new Set(), queue: [], deletion: null };
    this.#states.set(appId, state);
    return state;
  }

  /**
   * Starts what may start. Nobody passes an operation that he would have to wait for, unless that
   * one waits for a long one: saving a file must not take as long as a command of the agent.
   */
  #admit(appId: number): void {
    const state = this.#stateOf(appId);
    const waiting: Entry[] = [];
    const inLine: Entry[] = [];
    let awaited: string | undefined;
    for (const entry of state.queue) {
      const conflicts = conflictsWith(entry.claims);
      const isAhead = (other: Entry) => !entry.outer.includes(other) && conflicts(other);
      const running = [...state.active].filter(isAhead);
      if (running.length === 0 && !inLine.some(isAhead)) {
        this.#start(appId, state, entry);
        continue;
      }
      waiting.push(entry);
      const longOne = findLong(running);
      if (longOne === undefined) inLine.push(entry);
      else if (needsNotice(entry.operation, longOne)) awaited ??= longOne;
    }
    state.queue = waiting;
    if (isQuiet(state)) for (const wake of state.deletion?.drainWaiters ?? []) wake();
    else if (state.deletion?.drainWaiters.size) awaited ??= findLong([...state.active]);
    this.#onWait?.(appId, awaited);
    this.#forgetIfIdle(appId, state);
  }

  #start(appId: number, state: AppState, entry: Entry): void {
    state.active.add(entry);
    const run = async () => {
      await entry.execute();
      state.active.delete(entry);
      this.#admit(appId);
    };
    // Not within `run`: its caller goes on first.
    void Promise.resolve().then(run);
  }

  #forgetIfIdle(appId: number, state: AppState): void {
    if (isQuiet(state) && !state.deletion) this.#states.delete(appId);
  }
}

function isQuiet({ active, queue }: AppState): boolean {
  return active.size === 0 && queue.length === 0;
}

function findLong(entries: Entry[]): string | undefined {
  return entries.map(({ operation }) => operation).find(describeLongOperation);
}

function mergeClaims(resources: AppOperationRequest["resources"]): Claims {
  const claims = new Map<AppResource, ResourceClaim["mode"]>();
  for (const claim of resources) {
    const { resource, mode } =
      typeof claim === "string" ? { resource: claim, mode: "write" as const } : claim;
    if (claims.get(resource) !== "write") claims.set(resource, mode);
  }
  return claims;
}

/** Who has the files and waits for more may wait for somebody who waits for the files. */
function assertHeld({ operation }: AppOperationRequest, claims: Claims, outer: Entry[]): void {
  const isHeld = ([resource, mode]: [AppResource, ResourceClaim["mode"]]) =>
    outer.some(({ claims: held }) => held.get(resource) === "write" || held.get(resource) === mode);
  const missing = [...claims].find((claim) => !isHeld(claim));
  if (missing) throw new Error(`"${operation}" must claim "${missing[0]}" before the files`);
}

function conflictsWith(claims: Claims): (other: { claims: Claims }) => boolean {
  return (other) =>
    [...claims].some(([resource, mode]) => {
      const otherMode = other.claims.get(resource);
      return otherMode !== undefined && (mode === "write" || otherMode === "write");
    });
}

/** The host's one instance. */
export const appOperationCoordinator = new AppOperationCoordinator(noticeWaiting);
