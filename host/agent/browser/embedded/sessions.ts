import { miscEvents } from "#bridge/contracts/misc.ts";
import { browserEvents, type BrowserProfile } from "#bridge/contracts/browser.ts";
import { safeSend } from "#bridge/host/broadcast.ts";
import { truncateCodePoints } from "#bridge/shared/app-names.ts";
import { errorMessage, ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import type { EmbeddedView, MayRequest, Shell, WindowEndpoint } from "#host/desktop/types.ts";
import { homePage, mayLoad } from "./addresses.ts";

const logger = createLogger("browser");

const temporaryProfile = { id: "temporary", name: "Temporary session", persistent: false };
const workProfile = { id: "work", name: "Work", persistent: true };
const browserProfiles: BrowserProfile[] = [
  temporaryProfile,
  workProfile,
  { id: "research", name: "Research", persistent: true },
];

/** What the user has pressed may ask for a page a moment later. */
export function followPress(session: BrowserSession): void {
  session.ledByUserUntil = Date.now() + 1_000;
}

/** An agent with a page of its own, which closes when it has ended. */
export interface PageOwner {
  name: string;
  untilEnded: () => Promise<unknown>;
}

export interface BrowserSession {
  /** The id of the session's view. */
  id: string;
  view: EmbeddedView;
  currentPage: CurrentPage;
  profile: BrowserProfile;
  window: WindowEndpoint;
  /** The agent that works here, beside the page that the panel shows. */
  owner: string | undefined;
  /** The app for which an agent has last worked here. */
  appId?: number;
  /** He goes to an address of his own choice, or has pressed something that may lead to one. */
  ledByUserUntil: number;
  /** Resolves once the start page has come, or another one in its place. */
  opened: Promise<void>;
}

/** The page in which the agent works: the newest that others have opened, such as a sign-in. */
export class CurrentPage {
  readonly #view: EmbeddedView;
  /** The newest last. */
  #opened: EmbeddedView[] = [];
  /** Windows that the agent has left open. */
  #left: EmbeddedView[] = [];

  constructor(view: EmbeddedView) {
    this.#view = view;
    this.#follow(view);
  }

  get = () => this.#opened.at(-1) ?? this.#view;
  isInPanel = () => this.#opened.length === 0;

  /** Leaves the other windows, which stay open for the user. */
  backToPanel(): void {
    this.#left.push(...this.#opened);
    this.#opened = [];
  }

  /** Goes back to a window that the agent has left when a link or button loads its page there. */
  followLoads(): (() => void)[] {
    return this.#left.map((page) =>
      page.on("changed", () => {
        if (!page.isLoading() || !this.#left.includes(page)) return;
        this.#forget(page);
        this.#opened.push(page);
      }),
    );
  }

  #forget(page: EmbeddedView): void {
    this.#opened = this.#opened.filter((one) => one !== page);
    this.#left = this.#left.filter((one) => one !== page);
  }

  #follow(page: EmbeddedView): void {
    page.on("page-opened", (opened) => {
      this.#opened.push(opened);
      this.#follow(opened);
      opened.on("destroyed", () => this.#forget(opened));
    });
  }
}

/**
 * The web pages inside our windows. A window has one work session at most, which the user shares with
 * the agent. Agents that work in the background have others.
 */
export class BrowserSessions {
  readonly #createView: Shell["createView"];
  /** The hosts whose addresses he has entered. Where a page is now tells nothing: a refused one keeps its address. */
  readonly #openedByUser = new Set<string>();
  /**
   * Those to which a page has led him after a press, which may have been meant for anything. He may see
   * this machine and its network there, and the agent may not.
   */
  readonly #shownToUser = new Set<string>();
  readonly #sessions = new Map<string, BrowserSession>();
  /** The agent and the panel that opens for it ask at the same moment, and must get the same one. */
  readonly #startingWorkSessions = new Map<string, Promise<BrowserSession>>();

  constructor(createView: Shell["createView"]) {
    this.#createView = createView;
  }

  /** A session of another profile takes the place of the window's work session. */
  async open(window: WindowEndpoint, profileId: string): Promise<BrowserSession> {
    if (profileId === workProfile.id) return this.ensureWindowWorkSession(window);
    this.getWindowWorkSession(window)?.view.close();
    const profile = browserProfiles.find(({ id }) => id === profileId) ?? temporaryProfile;
    return this.#createBrowserSession(window, profile);
  }

  getWindowWorkSession(window: WindowEndpoint, owner?: string): BrowserSession | undefined {
    return [...this.#sessions.values()].find(
      (session) =>
        session.window === window && session.profile === workProfile && session.owner === owner,
    );
  }

  async ensureWindowWorkSession(
    window: WindowEndpoint,
    owner?: PageOwner,
  ): Promise<BrowserSession> {
    const key = `${window.id} ${owner?.name}`;
    const known =
      this.getWindowWorkSession(window, owner?.name) ?? this.#startingWorkSessions.get(key);
    if (known) return known;
    const starting = this.#createBrowserSession(window, workProfile, owner?.name).finally(() =>
      this.#startingWorkSessions.delete(key),
    );
    this.#startingWorkSessions.set(key, starting);
    if (owner)
      owner
        .untilEnded()
        .then(() => starting)
        .then(({ view }) => view.close())
        .catch((error: unknown) => logger.debug("An agent had no page to close:", error));
    return starting;
  }

  readonly #mayRequest: MayRequest = async (request) => {
    const sessions = [...this.#sessions.values()];
    const isLedByUser = sessions.some(({ ledByUserUntil }) => Date.now() < ledByUserUntil);
    // Not what a page has in its frames: he need not even see that.
    if (isLedByUser && request.isPage) this.#shownToUser.add(new URL(request.url).host);
    if (isLedByUser && request.isDocument) return true;
    const appIds = sessions.flatMap(({ appId }) => appId ?? []);
    const openedByUser = new Set([...this.#openedByUser, ...this.#shownToUser]);
    return mayLoad(request, { appIds, openedByUser });
  };

  noteEnteredAddress(url: string): void {
    this.#openedByUser.add(new URL(url).host);
  }

  /** Whether an agent of the app may go to a page, or work in one that is open. */
  async isForAgent(url: string, appId: number): Promise<boolean> {
    if (!this.#shownToUser.has(URL.parse(url)?.host ?? "")) return true;
    const pages = { appIds: [appId], openedByUser: this.#openedByUser };
    return mayLoad({ url, isDocument: true }, pages);
  }

  requireBrowserSession(sessionId: string, sender: WindowEndpoint): BrowserSession {
    const session = this.#sessions.get(sessionId);
    if (!session)
      throw new VelkrinStudioError("Browser session is no longer available.", ErrorKind.NotFound);
    if (session.window !== sender)
      throw new VelkrinStudioError("Browser session owner mismatch.", ErrorKind.Auth);
    return session;
  }

  async #createBrowserSession(window: WindowEndpoint, profile: BrowserProfile, owner?: string) {
    const partition = profile.persistent ? `morvint-browser-${profile.id}` : null;
    // The agent works in no other profile.
    const guard = profile === workProfile && { mayRequest: this.#mayRequest };
    const view = await this.#createView({ partition, owner: window, ...guard });
    if (window.isDestroyed()) {
      view.close();
      throw new VelkrinStudioError("Browser session has no owning window.", ErrorKind.Precondition);
    }
    const opened = view.load(homePage()).catch((error: unknown) => {
      // The agent's first page usually takes its place.
      if (!errorMessage(error).includes("ERR_ABORTED"))
        logger.error("Initial navigation failed", error);
    });
    const currentPage = new CurrentPage(view);
    const session: BrowserSession = {
      id: view.id,
      view,
      currentPage,
      profile,
      window,
      owner,
      opened,
      ledByUserUntil: 0,
    };
    const followUser = (page: EmbeddedView) => {
      page.on("pressed-by-user", () => followPress(session));
      // Else the user's click would do nothing.
      page.on("download-refused", (name) => {
        if (owner) return;
        const message = describeRefusedDownload(name);
        safeSend(window, miscEvents.errorToast.channel, { message });
      });
      page.on("page-opened", followUser);
    };
    followUser(view);
    this.#sessions.set(session.id, session);
    const stopFollowingWindow = window.on("destroyed", () => view.close());
    view.on("destroyed", () => {
      this.#sessions.delete(session.id);
      stopFollowingWindow();
    });
    // The panel takes each address for that of its own page.
    if (!owner) view.on("changed", () => emitBrowserChanged(session));
    view.on("load-failed", ({ url, description }) =>
      // The rest of an address may hold a token.
      logger.warn(`Failed to load ${URL.parse(url)?.origin}: ${description}`),
    );
    return session;
  }
}

/** The page has chosen the name, and a long one could pass for words of ours. */
export const describeRefusedDownload = (name: string) =>
  `${truncateCodePoints(name, 40)} is a download, and this browser keeps none.`;

export function emitBrowserChanged({ id, view, window }: BrowserSession): void {
  const event = { sessionId: id, url: view.url(), title: view.title(), loading: view.isLoading() };
  safeSend(window, browserEvents.changed.channel, event);
}
