import type {
  AppBlueprint,
  BlueprintVisual,
  EditableBlueprintField,
  EditableVisualField,
} from "#bridge/contracts/app-blueprint.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { begunByChatAtom } from "#ui/base/state/begun.ts";
import { appBlueprintStateAtom } from "#ui/base/state/blueprints.ts";
import { withEntry, withMember, withoutEntry, withoutMember } from "#ui/base/state/collections.ts";
import type { WindowStateStore } from "#ui/base/state/store.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase } from "#ui/base/translations/translator.ts";

export type NewVisual = Omit<BlueprintVisual, "id">;

/** What stands in the open forms for a new visual. */
export const newVisualAtom = begunByChatAtom<NewVisual>("new-visual");

/** The changes to the blueprint of an answer. Each shows at once and then goes to the host. */
export class BlueprintEditor {
  readonly #store: WindowStateStore;
  readonly chatId: number;
  /** Names the turn of the answer. */
  readonly requestId: string | null | undefined;

  constructor(store: WindowStateStore, chatId: number, requestId: string | null | undefined) {
    this.#store = store;
    this.chatId = chatId;
    this.requestId = requestId;
  }

  /** The window has only the latest one of the chat. */
  get blueprint(): AppBlueprint | undefined {
    const latest = this.#store.get(appBlueprintStateAtom).plansByChatId.get(this.chatId);
    return latest?.requestId === this.requestId ? latest : undefined;
  }

  get isApproved(): boolean {
    return this.#store.get(appBlueprintStateAtom).approvedChatIds.has(this.chatId);
  }

  markApproved(isApproved: boolean): void {
    this.#store.set(appBlueprintStateAtom, (state) => ({
      ...state,
      approvedChatIds: (isApproved ? withMember : withoutMember)(
        state.approvedChatIds,
        this.chatId,
      ),
    }));
  }

  /**
   * For a window that was opened, or loaded anew, after the blueprint had come, and when an undo has
   * taken back a later one. Resolves to whether the host still has it.
   */
  async load(): Promise<boolean> {
    const found = await ipcClient.appBlueprint.getOpen({ chatId: this.chatId });
    if (found && !this.blueprint)
      this.#store.set(appBlueprintStateAtom, (state) => ({
        ...state,
        plansByChatId: withEntry(state.plansByChatId, this.chatId, found),
        approvedChatIds: withoutMember(state.approvedChatIds, this.chatId),
      }));
    return this.blueprint !== undefined;
  }

  /** Changes the window's copy alone. */
  patch(changes: Partial<AppBlueprint>): void {
    const { blueprint } = this;
    if (!blueprint) return;
    this.#store.set(appBlueprintStateAtom, (state) => ({
      ...state,
      plansByChatId: withEntry(state.plansByChatId, this.chatId, { ...blueprint, ...changes }),
    }));
  }

  /** Resolves to whether the host has saved it. */
  async editField(field: EditableBlueprintField, value: string): Promise<boolean> {
    if (this.isApproved) return false;
    this.patch({ [field]: value });
    const request = ipcClient.appBlueprint.editField({ chatId: this.chatId, field, value });
    return succeeds(request, phrase("chat:transcript.cards.couldNotSaveApp"));
  }

  async editVisual(visualId: string, field: EditableVisualField, value: string): Promise<void> {
    if (this.isApproved) return;
    this.#patchVisual(visualId, { [field]: value });
    const request = ipcClient.appBlueprint.editVisual({
      chatId: this.chatId,
      visualId,
      field,
      value,
    });
    await succeeds(request, phrase("chat:transcript.cards.couldNotSaveVisual"));
  }

  noteNewVisual(visual: NewVisual | null): void {
    this.#store.set(newVisualAtom, (all) =>
      visual ? withEntry(all, this.chatId, visual) : withoutEntry(all, this.chatId),
    );
  }

  /** Adds what stands in the form for a new visual, which the approval would else leave out. */
  addBegunVisual(): void {
    const begun = this.#store.get(newVisualAtom).get(this.chatId);
    if (!begun) return;
    this.noteNewVisual(null);
    const [description, prompt] = [begun.description.trim(), begun.prompt.trim()];
    const text = description || prompt;
    // One text alone says what the image is for, and also what it shows.
    if (text) void this.addVisual({ ...begun, description: text, prompt: prompt || text });
  }

  async addVisual(visual: NewVisual): Promise<void> {
    if (this.isApproved) return;
    const provisionalId = `visual_${Date.now().toString(36)}`;
    this.patch({ visuals: [...this.#visuals, { ...visual, id: provisionalId }] });
    const request = ipcClient.appBlueprint
      .addVisual({ chatId: this.chatId, ...visual })
      .then(({ visualId }) => this.#patchVisual(provisionalId, { id: visualId }));
    if (!(await succeeds(request, phrase("chat:transcript.cards.couldNotAddVisual"))))
      this.#dropVisual(provisionalId);
  }

  async removeVisual(visualId: string): Promise<void> {
    const visual = this.#visuals.find(({ id }) => id === visualId);
    if (this.isApproved || !visual) return;
    this.#dropVisual(visualId);
    const request = ipcClient.appBlueprint.removeVisual({ chatId: this.chatId, visualId });
    if (!(await succeeds(request, phrase("chat:transcript.cards.couldNotRemoveVisual"))))
      this.patch({ visuals: [...this.#visuals, visual] });
  }

  get #visuals(): BlueprintVisual[] {
    return this.blueprint?.visuals ?? [];
  }

  #patchVisual(id: string, changes: Partial<BlueprintVisual>): void {
    this.patch({
      visuals: this.#visuals.map((one) => (one.id === id ? { ...one, ...changes } : one)),
    });
  }

  #dropVisual(id: string): void {
    this.patch({ visuals: this.#visuals.filter((one) => one.id !== id) });
  }
}

async function succeeds(request: Promise<unknown>, failure: Phrase): Promise<boolean> {
  try {
    await request;
    return true;
  } catch (error) {
    console.error(String(failure), error);
    showError(phrase("chat:transcript.cards.pleaseTryAgain", { failure }));
    return false;
  }
}
