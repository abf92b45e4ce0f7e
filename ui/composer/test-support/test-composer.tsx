/*
 * Renders the chat composer in a browser page against a host whose answers and machines the test
 * controls. ComposerHost answers the contracts from its own fields and hands its ComposerMachines
 * to the providers as their connection; what the composer dispatches is read back through intents
 * and turns. A test sets the host's fields, calls openChat, drives the page with the helpers at
 * the end, and checks the text or the intents.
 */
import { useSearch } from "@tanstack/react-router";
import { createStore } from "jotai";
import type { FunctionComponent } from "react";
import { expect } from "vitest";
import { page, userEvent } from "vitest/browser";
import { agentTaskContracts } from "#bridge/contracts/agent-task.ts";
import { appContracts } from "#bridge/contracts/app.ts";
import { chatContracts, type ChatMessage } from "#bridge/contracts/chat.ts";
import { mediaContracts } from "#bridge/contracts/media.ts";
import { promptContracts, type PromptRecord } from "#bridge/contracts/prompt.ts";
import { proposalContracts } from "#bridge/contracts/proposal.ts";
import { templateContracts } from "#bridge/contracts/template.ts";
import { userInputContracts } from "#bridge/contracts/user-input.ts";
import {
  type ChatStreamIntent,
  type ChatStreamSnapshot,
  chatStreamWindowMachine,
  idleChatStreamState,
  projectChatStreamSnapshot,
} from "#bridge/shared/chat-turns/chat-stream.ts";
import type { ChatTurnIntent } from "#bridge/shared/chat-turns/intent.ts";
import {
  imageGenerationActorKey,
  type ImageGenerationJob,
  imageGenerationWindowMachine,
} from "#bridge/shared/machines/image-generation.ts";
import { remoteProtocolVersion as protocolVersion } from "#bridge/shared/remote-protocol/records.ts";
import type { ChatMode } from "#bridge/shared/settings-record.ts";
import { ChatStreamProvider } from "#ui/shared/chat-stream/provider.ts";
import { PackageManagerWarningProvider } from "#ui/shared/app-run/package-manager-warnings.ts";
import { RemoteMachineProvider } from "#ui/machines/remote-machine-provider.ts";
import { TestMachineHost } from "#ui/machines/test-support/test-machine-host.ts";
import { TestLibrary } from "#ui/navigation/test-support/test-library.ts";
import { PreviewProviders } from "#ui/shared/preview/providers.tsx";
import { getUserInputRequestStore } from "#ui/shared/user-input/request-store.ts";
import { renderWithToasts } from "#ui/base/test-support/with-toasts.tsx";
import { chatMessagesAtom } from "#ui/base/state/chats.ts";
import { selectedAppIdAtom, selectedChatIdAtom } from "#ui/base/state/selection.ts";
import "#ui/styles/base.css";
import { ChatInputContainer } from "../chat/chat-input-container.tsx";

/** The machines that a composer talks to. They do nothing but what the test says. */
class ComposerMachines extends TestMachineHost<object> {
  constructor() {
    // The key tells the two kinds of machine apart: one with a chatId gets the snapshot of an idle
    // chat stream, any other gets an empty list of image jobs. A chatId of 0 would count as
    // absent.
    super((key) => {
      const { chatId } = key as { chatId?: number };
      return chatId ? projectChatStreamSnapshot(idleChatStreamState, chatId, 0) : { jobs: [] };
    });
  }

  publishChat(chatId: number, change: Partial<ChatStreamSnapshot>): void {
    const machineId = chatStreamWindowMachine.id;
    this.change({ protocolVersion, machineId, encodedKey: { chatId } }, () => change);
  }

  /**
   * Takes the full list of jobs and not only the new ones, since the array is handed over as the
   * jobs field itself.
   */
  publishImageJobs(jobs: ImageGenerationJob[]): void {
    const address = { machineId: imageGenerationWindowMachine.id, protocolVersion };
    this.change({ ...address, encodedKey: imageGenerationActorKey }, () => ({ jobs }));
  }

  /** Resolves to the intents of one type, oldest first, once there are that many. */
  async intents<Intent = Record<string, unknown>>(name: string, count = 1): Promise<Intent[]> {
    const found = () =>
      this.dispatched
        .map(({ encodedEvent }) => encodedEvent as ChatStreamIntent)
        .filter((intent) => intent.type === name);
    // The length must match exactly, and reading removes nothing: after a second submit a test
    // asks for turns(2) and takes the last, while turns(1) would fail on finding two.
    await expect.poll(found).toHaveLength(count);
    return found() as Intent[];
  }

  async turns(count = 1): Promise<ChatTurnIntent[]> {
    const submits = await this.intents<{ intent: ChatTurnIntent }>("SUBMIT", count);
    return submits.map(({ intent }) => intent);
  }
}

/** A host with the app "shop", and all that a composer asks for. */
export class ComposerHost extends TestLibrary {
  readonly machines = new ComposerMachines();
  /**
   * Field initializers run after the base constructor and before the body below, so the app exists
   * by the time the answers are registered.
   */
  readonly app = this.addApp({ name: "shop" });
  /**
   * This list and the two after it are read again at each request, so a test may replace them
   * until the composer asks.
   */
  files: string[] = [];
  prompts: PromptRecord[] = [];
  messages: ChatMessage[] = [];

  constructor() {
    super();
    this.answer(appContracts.getApp, () => ({ ...this.app, files: this.files }) as never);
    // An id that no chat has still gets an answer, with only the messages and an empty
    // referencedApps, as spreading undefined adds nothing.
    this.answer(chatContracts.getChat, (chatId) => {
      const chat = this.chats.find(({ id }) => id === chatId);
      return { ...chat, messages: this.messages, referencedApps: [] } as never;
    });
    this.answer(promptContracts.list, () => this.prompts);
    this.answer(mediaContracts.listAllMedia, () => ({ apps: [] }));
    this.answer(proposalContracts.getProposal, () => null);
    this.answer(agentTaskContracts.listForChat, () => []);
    this.answer(templateContracts.getThemes, () => []);
    this.answer(templateContracts.getCustomThemes, () => []);
    this.answer(userInputContracts.getPending, () => []);
    this.accept(userInputContracts.respond);
  }

  async render(View: FunctionComponent, { path = "/", store = createStore() } = {}) {
    await page.viewport(900, 800);
    // The request store and the view get the same jotai store; with two stores, the view would not
    // see what the request store writes.
    getUserInputRequestStore({ store }).start();
    return renderWithToasts(
      () => (
        <RemoteMachineProvider connection={this.machines}>
          <ChatStreamProvider>
            <PackageManagerWarningProvider>
              <PreviewProviders>
                <View />
              </PreviewProviders>
            </PackageManagerWarningProvider>
          </ChatStreamProvider>
        </RemoteMachineProvider>
      ),
      { path, store },
    );
  }

  /** Shows the composer of a new chat of the app, and waits until the chat has loaded. */
  async openChat(chatMode: ChatMode | null = "build") {
    const { id: chatId } = this.addChat({ appId: this.app.id, chatMode });
    const store = createStore();
    store.set(selectedAppIdAtom, this.app.id);
    store.set(selectedChatIdAtom, chatId);
    // Holds the array that messages refers to now: a test has to set messages before openChat, as
    // a later assignment does not reach this map.
    store.set(chatMessagesAtom, new Map([[chatId, this.messages]]));
    const window = await this.render(RoutedComposer, { path: `/chat?id=${chatId}`, store });
    await expect.element(page.getByTestId("model-picker")).toBeEnabled();
    return { ...window, chatId };
  }
}

/**
 * Takes the chat from the URL, so a navigation to another id swaps the composer's chat.
 */
function RoutedComposer() {
  const { id } = useSearch({ strict: false });
  return <main className="fixed bottom-0 w-lg">{id && <ChatInputContainer chatId={id} />}</main>;
}

/**
 * Locators look up the element at each use, so this constant may be made before anything is
 * rendered.
 */
export const editor = page.getByRole("textbox", { name: "Message" });
export const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });

/** Types at the end of the editor's text; "{Enter}" and the like stand for keys. */
export async function type(keys: string): Promise<void> {
  await editor.click();
  // The click may put the caret anywhere in the text, so Control+End first moves it behind the
  // last character.
  await userEvent.keyboard(`{Control>}{End}{/Control}${keys}`);
}

export const expectText = (text: string) =>
  expect.poll(() => (editor.element() as HTMLElement).innerText.trim()).toBe(text);

export const textFile = (name: string) => new File(["text"], name, { type: "text/plain" });

/**
 * Returns once the file's name is on the page, so the next step can count on the attachment being
 * there.
 */
export async function attach(file: File): Promise<void> {
  await page.getByTestId("chat-context-file-input").upload(file);
  await expect.element(page.getByText(file.name)).toBeVisible();
}

export function message(id: number, role: ChatMessage["role"], content: string): ChatMessage {
  return { id, role, content };
}
