/*
 * Sets up the state of one window for tests: a library host that answers contracts, a machine
 * host, and a Jotai store with one app and one chat selected. Messages are kept in a private list
 * that answers `getChat` and are copied to the store's atom on each change, so a refetch and the
 * window agree. Tests drive the machines through the publish methods and read back what the window
 * dispatched through `submitted` and `versionIntents`.
 */
import { createStore } from "jotai";
import { appContracts, type AppDetails } from "#bridge/contracts/app.ts";
import { chatContracts, type ChatMessage } from "#bridge/contracts/chat.ts";
import { versionContracts } from "#bridge/contracts/version.ts";
import {
  chatStreamWindowMachine,
  type ChatStreamIntent,
  type ChatStreamSnapshot,
} from "#bridge/shared/chat-turns/chat-stream.ts";
import { type AppRunSnapshot, appRunWindowMachine } from "#bridge/shared/machines/app-run.ts";
import { planHandoffWindowMachine } from "#bridge/shared/machines/plan-handoff.ts";
import {
  type VersionPreviewIntent,
  type VersionPreviewSnapshot,
  versionPreviewWindowMachine,
} from "#bridge/shared/machines/version-preview.ts";
import type { WindowMachineDefinition } from "#bridge/shared/machines/window-machine.ts";
import { remoteProtocolVersion } from "#bridge/shared/remote-protocol/records.ts";
import { TestMachineHost } from "#ui/machines/test-support/test-machine-host.ts";
import { TestLibrary } from "#ui/navigation/test-support/test-library.ts";
import { chatMessagesAtom } from "#ui/base/state/chats.ts";
import { selectedAppIdAtom, selectedChatIdAtom } from "#ui/base/state/selection.ts";

/**
 * Supplies the initial snapshots by machine id. A machine that is not listed starts with an empty
 * object, so add its definition here if a view reads fields from it.
 */
const definitions: WindowMachineDefinition[] = [
  chatStreamWindowMachine,
  versionPreviewWindowMachine,
  planHandoffWindowMachine,
  appRunWindowMachine,
];

/** One app with one chat, in a host whose machines are idle until a test says otherwise. */
export class TestChat {
  /**
   * Fields are initialised from top to bottom, and later ones use earlier ones: the app needs the
   * host, the chat needs the app's id, and the path needs the chat's id.
   */
  readonly host = new TestLibrary();
  readonly machines = new TestMachineHost<object>(
    (key, machineId) =>
      definitions.find(({ id }) => id === machineId)?.remote.unavailableSnapshot(key) ?? {},
  );
  readonly store = createStore();
  readonly app: AppDetails = {
    ...this.host.addApp({ name: "Slipway", path: "slipway" }),
    files: ["vite.config.ts"],
    supabaseProjectName: null,
    vercelTeamSlug: null,
  };
  readonly appId = this.app.id;
  readonly chatId = this.host.addChat({ appId: this.appId }).id;
  readonly path = `/chat?id=${this.chatId}`;
  #messages: ChatMessage[] = [];

  constructor() {
    const { host, store, appId, chatId } = this;
    host.settings.selectedModel = { provider: "ollama", name: "local" };
    // Copies the app at the time of the request, so a test can change `chat.app`, for example its
    // `supabaseProjectId`, before rendering. Each answer is a new object.
    host.answer(appContracts.getApp, () => ({ ...this.app }));
    host.answer(chatContracts.getChat, (id) => {
      return { id, appId, title: "", messages: this.#messages, chatMode: null, referencedApps: [] };
    });
    host.answer(versionContracts.getUndoneTurn, () => null);
    store.set(selectedAppIdAtom, appId);
    store.set(selectedChatIdAtom, chatId);
  }

  /** Prompts and answers in turn, with ids from 1 on. */
  setMessages(...messages: (string | Partial<ChatMessage>)[]): void {
    // Two strings become a user message with id 1 and an assistant message with id 2. An object is
    // spread last and may override these defaults, including id and role.
    this.#messages = messages.map((message, index) => ({
      id: index + 1,
      role: index % 2 === 0 ? "user" : "assistant",
      content: "",
      ...(typeof message === "string" ? { content: message } : message),
    }));
    this.store.set(chatMessagesAtom, new Map([[this.chatId, this.#messages]]));
  }

  /** Adds a streamed piece to the last message. */
  append(piece: string): void {
    const last = this.#messages.at(-1);
    // Replaces the list and its last message instead of mutating them, so that readers comparing
    // by reference notice the change. With no messages the piece is dropped.
    if (last)
      this.#messages = [...this.#messages.slice(0, -1), { ...last, content: last.content + piece }];
    this.store.set(chatMessagesAtom, new Map([[this.chatId, this.#messages]]));
  }

  /**
   * Pass a different `operationId` to tell a second turn from the first.
   */
  startTurn(operationId = "turn"): void {
    this.publishStream({
      phase: "streaming",
      invocationRef: { kind: "chat-stream", entityKey: this.chatId, operationId },
    });
  }

  endTurn(): void {
    this.publishStream({ phase: "idle", invocationRef: null });
  }

  publishStream(change: Partial<ChatStreamSnapshot>): void {
    this.#publish(chatStreamWindowMachine.id, { chatId: this.chatId }, change);
  }

  publishVersions(change: Partial<VersionPreviewSnapshot>): void {
    this.#publish(versionPreviewWindowMachine.id, { appId: this.appId }, change);
  }

  publishRun(change: Partial<AppRunSnapshot>): void {
    this.#publish(appRunWindowMachine.id, { appId: this.appId }, change);
  }

  /** The turns that the window has submitted. */
  submitted() {
    const intents = this.#intentsOf<ChatStreamIntent>(chatStreamWindowMachine.id);
    // Drops other intents and unwraps the submitted ones, keeping the order of dispatch.
    return intents.flatMap((one) => (one.type === "SUBMIT" ? [one.intent] : []));
  }

  versionIntents(): VersionPreviewIntent[] {
    return this.#intentsOf(versionPreviewWindowMachine.id);
  }

  #intentsOf<Intent>(id: string): Intent[] {
    return this.machines.dispatched
      .filter(({ machineId }) => machineId === id)
      .map(({ encodedEvent }) => encodedEvent as Intent);
  }

  /**
   * The key must have the shape its machine uses, `chatId` for the stream and `appId` for versions
   * and runs.
   */
  #publish(machineId: string, encodedKey: object, change: object): void {
    this.machines.change(
      { protocolVersion: remoteProtocolVersion, machineId, encodedKey },
      () => change,
    );
  }
}
